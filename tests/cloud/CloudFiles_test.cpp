// What the cloud leaves on the headset: models for the next visit, and who one is.

#include <cstring>
#include <fstream>

#include <gmock/gmock.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <zlib.h>

#include "cloud/CloudIdentity.h"
#include "cloud/InflatedStream.h"
#include "core/RunTest.h"

using namespace engine;

namespace {
std::optional<uint8_t> secure_byte; // what the system's secure source gives now; none: its own
}
// Takes the place of the C library's in this program.
extern "C" int getentropy(void* bytes, size_t count) noexcept
{
    if (!secure_byte)
        return getrandom(bytes, count, 0) == ssize_t(count) ? 0 : -1;
    std::memset(bytes, *secure_byte, count);
    return 0;
}

namespace {

using Bytes = std::vector<uint8_t>;

// Random enough that packing leaves it nearly as long.
Bytes Content(size_t size, uint32_t seed)
{
    Bytes bytes(size);
    for (uint8_t& byte : bytes)
        byte = uint8_t((seed = seed * 1664525 + 1013904223) >> 24);
    return bytes;
}
Bytes Packed(const Bytes& plain)
{
    uLongf size = compressBound(plain.size());
    Bytes packed(size);
    compress(packed.data(), &size, plain.data(), plain.size());
    packed.resize(size);
    return packed;
}
void Append(Bytes& to, const Bytes& what)
{
    to.insert(to.end(), what.begin(), what.end());
}

Bytes ReadSome(InflatedStream& stream, size_t count)
{
    Bytes all;
    Bytes piece(10000);
    while (all.size() < count) {
        const int got = stream.Receive({piece.data(), std::min(piece.size(), count - all.size())});
        if (got <= 0)
            break;
        all.insert(all.end(), piece.begin(), piece.begin() + got);
    }
    return all;
}

class CloudFiles : public RunTest {
protected:
    const Path file = CloudCache::FileOf("ab-1").value();
};

} // namespace

// Streams end where they like, and the cache is read in other pieces than it came.
TEST_F(CloudFiles, GiveBackSeveralStreamsOnEachVisit)
{
    Bytes plain, packed;
    for (const size_t size : {100, 40000, 1, 20000}) {
        const Bytes part = Content(size, uint32_t(size));
        Append(plain, part);
        Append(packed, Packed(part));
    }
    {
        InflatedStream first(file);
        constexpr size_t BLOCK = 7000;
        for (size_t at = 0; at < packed.size(); at += BLOCK) {
            const size_t end = std::min(at + BLOCK, packed.size());
            first.ZExec({packed.begin() + ptrdiff_t(at), packed.begin() + ptrdiff_t(end)},
                        end == packed.size());
        }
        EXPECT_EQ(ReadSome(first, plain.size()), plain);
        first.Shutdown();
    }
    const auto cached = CloudCache::Find("ab-1");
    ASSERT_TRUE(cached);
    EXPECT_EQ(cached->size, int64_t(packed.size()));
    EXPECT_TRUE(cached->complete);
    InflatedStream second(file);
    EXPECT_EQ(second.CachedSize(), int64_t(packed.size()));
    EXPECT_EQ(ReadSome(second, plain.size()), plain);
}

TEST_F(CloudFiles, AreDeletedWhenTheyAreDamaged)
{
    Bytes damaged = Packed(Content(50000, 1));
    damaged[20000] ^= 0x55;
    damaged[0] = 0;
    SaveFile(file, damaged);
    std::ofstream(file.string() + ".complete");
    InflatedStream stream(file);
    Bytes into(100);
    EXPECT_EQ(stream.Receive(into), 0);
    EXPECT_FALSE(CloudCache::Find("ab-1"));
    EXPECT_FALSE(std::filesystem::exists(file.string() + ".complete"));
}

TEST_F(CloudFiles, GrowNoMoreOnceTheirVisitHasEnded)
{
    InflatedStream old(file);
    const Bytes block = Packed(Content(1000, 1));
    old.ZExec(block, false);
    ASSERT_EQ(ReadSome(old, 1000).size(), 1000u);
    old.ZExec(block, true);
    old.Shutdown();
    InflatedStream next(file); // has measured it
    Bytes into(2000);
    while (old.Receive(into) > 0) {
    }
    EXPECT_EQ(next.CachedSize(), int64_t(block.size()));
    EXPECT_EQ(std::filesystem::file_size(file), block.size());
    EXPECT_FALSE(CloudCache::Find("ab-1")->complete);
}

TEST_F(CloudFiles, HaveNamesThatCantLeaveTheirFolder)
{
    const std::string longest(100, 'a');
    for (const std::string& token : {std::string("ab-1_Z"), longest})
        EXPECT_EQ(CloudCache::FileOf(token), DataFolder() / (token + ".modelcache")) << token;
    for (const std::string& token :
         {std::string(), std::string(".."), std::string("../x"), std::string("a/b"),
          std::string("a.b"), std::string("a b"), std::string("\xC3\xA4"), longest + "a"})
        EXPECT_FALSE(CloudCache::FileOf(token)) << token;
}

TEST_F(CloudFiles, AreTenAtMost)
{
    for (int i = 0; i < 12; ++i) {
        const Path one = CloudCache::FileOf("old-" + std::to_string(i)).value();
        SaveFile(one, Bytes(1));
        std::ofstream(one.string() + ".complete");
        std::filesystem::last_write_time(one, std::filesystem::file_time_type::clock::now() -
                                                  std::chrono::hours(100 - i));
    }
    SaveFile(CloudCache::FileOf("MINE").value(), Bytes(1));
    std::filesystem::last_write_time(CloudCache::FileOf("MINE").value(), {});
    CloudCache::Trim("mine");
    EXPECT_TRUE(CloudCache::Find("MINE")) << "it is about to be visited";
    for (int i = 0; i < 12; ++i) {
        const Path one = CloudCache::FileOf("old-" + std::to_string(i)).value();
        EXPECT_EQ(std::filesystem::exists(one), i >= 3) << i;
        EXPECT_EQ(std::filesystem::exists(one.string() + ".complete"), i >= 3) << i;
    }
}

TEST_F(CloudFiles, HoldASecretForTheirOwnerAlone)
{
    CloudIdentity::Load();
    const Path identity = CloudIdentity::ModelListFilename();
    struct stat facts{};
    ASSERT_EQ(stat(identity.c_str(), &facts), 0);
    EXPECT_EQ(facts.st_mode & 0777, 0600u);
    const auto before = ReadFile(identity);

    // Who still reads the old file while a new one is written has a whole one.
    const Path old = identity.string() + ".old";
    std::filesystem::create_hard_link(identity, old);
    CloudIdentity::InitializeUniqueShortId("654321");
    EXPECT_EQ(ReadFile(old), before);
    EXPECT_NE(ReadFile(identity), before);
    ASSERT_EQ(stat(identity.c_str(), &facts), 0);
    EXPECT_EQ(facts.st_mode & 0777, 0600u);
}

TEST_F(CloudFiles, HoldASecretThatNobodyCanGuess)
{
    secure_byte = 25 + 26;
    const std::string known = CloudIdentity::Models().device_key;
    secure_byte.reset();
    EXPECT_EQ(known, std::string(32, 'Z')) << "not all of it comes from the secure source";
}
