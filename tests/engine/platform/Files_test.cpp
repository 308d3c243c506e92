#include "engine/platform/Files.h"

#include <csignal>
#include <fstream>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "engine/TestFolder.h"
#include "engine/frame/Log.h"
#include "engine/platform/Preferences.h"

using namespace engine;
namespace fs = std::filesystem;

namespace {

std::span<const uint8_t> Bytes(std::string_view text)
{
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

std::string Read(const Path& file)
{
    auto bytes = ReadFile(file);
    return {bytes.begin(), bytes.end()};
}

} // namespace

TEST(Files, AreReplacedWholeOrNotAtAll)
{
    TestFolder folder;
    auto file = folder.path / "a.txt";
    SaveFile(file, Bytes("old"));
    SaveFile(file, Bytes("new"));
    EXPECT_EQ(Read(file), "new");

    EXPECT_THROW(ReplaceFile(folder.path / "missing", file), fs::filesystem_error);
    EXPECT_EQ(Read(file), "new");
    EXPECT_THROW(SaveFile(folder.path / "missing" / "a", Bytes("x")), fs::filesystem_error);

    SaveFile(folder.path / "b.txt", Bytes("b"));
    EXPECT_THROW(MoveNew(folder.path / "b.txt", file), fs::filesystem_error);
    EXPECT_EQ(Read(file), "new");
    MoveNew(folder.path / "b.txt", folder.path / "c.txt");
    EXPECT_EQ(Read(folder.path / "c.txt"), "b");
    EXPECT_FALSE(fs::exists(folder.path / "b.txt"));
    EXPECT_EQ(ListFiles(folder.path).size(), 2u); // no temporary ones
}

TEST(Files, MoveFromOneDiskToAnother)
{
    TestFolder folder;
    Path other = "/dev/shm/quorvane-test-" + std::to_string(getpid());
    struct stat here, there;
    if (stat(folder.path.c_str(), &here) != 0 || stat("/dev/shm", &there) != 0 ||
        here.st_dev == there.st_dev)
        GTEST_SKIP() << "there is only one disk";
    SaveFile(other, Bytes("moved"));
    SaveFile(folder.path / "target", Bytes("old"));
    EXPECT_THROW(MoveNew(other, folder.path / "target"), fs::filesystem_error);
    EXPECT_EQ(Read(folder.path / "target"), "old");
    ReplaceFile(other, folder.path / "target");
    EXPECT_EQ(Read(folder.path / "target"), "moved");
    EXPECT_FALSE(fs::exists(other));
    EXPECT_EQ(ListFiles(folder.path).size(), 1u);
}

TEST(Files, AreListedWithTheirTimes)
{
    TestFolder folder;
    for (auto name : {"b.skp", "a.skp", "c.txt"})
        SaveFile(folder.path / name, Bytes(name));
    const timespec old[2]{{1000, 0}, {2000, 0}};
    utimensat(AT_FDCWD, (folder.path / "a.skp").c_str(), old, 0);
    auto files = ListFiles(folder.path, ".skp");
    ASSERT_EQ(files.size(), 2u);
    EXPECT_EQ(files[0].name, "a.skp");
    EXPECT_EQ(files[0].size, 5u);
    EXPECT_EQ(std::chrono::system_clock::to_time_t(files[0].used), 1000);
    EXPECT_EQ(std::chrono::system_clock::to_time_t(files[0].written), 2000);
    MarkUsed(folder.path / "a.skp");
    files = ListFiles(folder.path, ".skp");
    EXPECT_GE(files[0].used, files[1].written);
    EXPECT_EQ(std::chrono::system_clock::to_time_t(files[0].written), 2000);
    EXPECT_THROW(ListFiles(folder.path / "missing"), fs::filesystem_error);
}

TEST(Preferences, SurviveTheProgram)
{
    TestFolder folder;
    EXPECT_EQ(Preferences::Get("unity_a"), std::nullopt);
    Preferences::Set("unity_a", "");
    Preferences::Set("unity_b", "ä\n\"1\"");
    Preferences::Set("unity_c", "gone");
    Preferences::Remove("unity_c");
    EXPECT_EQ(Preferences::Get("unity_a"), "");
    Preferences::Save();
    Preferences::Set("unity_a", "not saved");
    Preferences::Reload();
    EXPECT_EQ(Preferences::Get("unity_a"), "");
    EXPECT_EQ(Preferences::Get("unity_b"), "ä\n\"1\"");
    EXPECT_EQ(Preferences::Get("unity_c"), std::nullopt);
}

TEST(Preferences, KeepWhatAnotherProgramHasSavedMeanwhile)
{
    TestFolder folder;
    for (auto key : {"unity_a", "unity_b", "unity_c"})
        Preferences::Set(key, "1");
    Preferences::Save();
    SaveFile(DataFolder() / "preferences.json",
             Bytes(R"({"unity_a":"theirs","unity_b":"theirs","unity_c":"1","unity_d":"theirs"})"));
    Preferences::Set("unity_a", "2");
    Preferences::Remove("unity_c");
    Preferences::Save();
    EXPECT_EQ(Read(DataFolder() / "preferences.json"),
              R"({"unity_a":"2","unity_b":"theirs","unity_d":"theirs"})");
}

TEST(Preferences, KeepWhatAllProgramsSaveThatStartAtOnce)
{
    constexpr int PROGRAMS = 8, ROUNDS = 40;
    TestFolder folder;
    auto run = [](const std::string& name) {
        for (int round = 0; round < ROUNDS; ++round) {
            Preferences::Reload();
            Preferences::Set(name + std::to_string(round), "1");
            Preferences::Save();
        }
    };
    std::vector<pid_t> programs;
    for (int i = 0; i < PROGRAMS; ++i) {
        programs.push_back(fork());
        if (programs.back() == 0)
            _exit(Guarded([&] { run("unity_" + std::to_string(i) + "_"); }) ? 0 : 1);
    }
    for (pid_t program : programs) {
        int status = 0;
        waitpid(program, &status, 0);
        EXPECT_EQ(status, 0);
    }
    for (int i = 0; i < PROGRAMS; ++i)
        for (int round = 0; round < ROUNDS; ++round)
            EXPECT_TRUE(
                Preferences::Get("unity_" + std::to_string(i) + "_" + std::to_string(round)));
}

TEST(Preferences, ReportDamageOnceAndKeepTheOldFile)
{
    TestFolder folder;
    std::vector<LogLine> lines;
    auto token = Log::Listen([&](const LogLine& line) { lines.push_back(line); });
    Preferences::Get("unity_a"); // a missing file is the first start
    EXPECT_TRUE(lines.empty());
    for (auto damaged : {"{\"unity_a\":\"1\"", "{\"unity_a\":1}", "[]", ""}) {
        lines.clear();
        SaveFile(DataFolder() / "preferences.json", Bytes(damaged));
        Preferences::Reload();
        EXPECT_EQ(Preferences::Get("unity_a"), std::nullopt);
        Preferences::Set("unity_a", "2");
        Preferences::Save();
        Preferences::Reload();
        EXPECT_EQ(Preferences::Get("unity_a"), "2");
        ASSERT_EQ(lines.size(), 1u) << damaged;
        EXPECT_EQ(lines[0].level, LogLevel::Warning);
    }
    Log::Unlisten(token);
    EXPECT_EQ(Read(DataFolder() / "preferences-damaged-1.json"), "{\"unity_a\":\"1\"");
    EXPECT_EQ(ListFiles(DataFolder()).size(), 5u);
}

TEST(Preferences, AreTheOldOrTheNewOnesWhenASaveIsKilled)
{
    TestFolder folder;
    auto fill = [](int version) {
        for (int i = 0; i < 300; ++i)
            Preferences::Set("unity_" + std::to_string(i), std::to_string(version));
    };
    fill(0);
    Preferences::Save();
    auto stored = [] { // each save makes another file
        struct stat facts;
        return stat((DataFolder() / "preferences.json").c_str(), &facts) == 0 ? facts.st_ino : 0;
    };
    for (int round = 0, last = 0; round < 100; ++round) {
        auto before = stored();
        pid_t child = fork();
        if (child == 0) {
            for (int version = last + 1;; ++version) {
                fill(version);
                Preferences::Save();
            }
        }
        while (stored() == before)
            usleep(10);
        usleep(37 * round); // at any moment of the saves that follow
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);

        Preferences::Reload();
        auto first = Preferences::Get("unity_0");
        ASSERT_TRUE(first);
        for (int i = 0; i < 300; ++i)
            ASSERT_EQ(Preferences::Get("unity_" + std::to_string(i)), first) << "round " << round;
        EXPECT_GT(std::stoi(*first), last);
        last = std::stoi(*first);
    }
    EXPECT_EQ(ListFiles(DataFolder()).size(), 1u);
}
