// What is read from a cloud's files, sound or broken, and how they come from the desktop.

#include <thread>

#include "pointcloud/PointCloudReaders.h"
#include "pointcloud/PointCloudTest.h"

using namespace engine;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

// All six bounds differ, so axes that got mixed up would show. The other tests of descriptions
// break this text one piece at a time.
constexpr const char* DESCRIPTION = R"({"octreeDir":"data",
    "boundingBox":{"lx":0,"ly":1,"lz":2,"ux":8,"uy":9,"uz":10},
    "pointAttributes":["POSITION_CARTESIAN","COLOR_PACKED"],"scale":0.001,"hierarchyStepSize":5})";

// Changes only the first place where old occurs. If old isn't there, find gives npos and replace
// throws std::out_of_range, so a case with a misspelt key can't pass as an unchanged description.
std::string With(const std::string& old, const std::string& changed)
{
    std::string text = DESCRIPTION;
    return text.replace(text.find(old), old.size(), changed);
}

// Builds the nodes from the hierarchy files alone. DataOf names the folder "data", which is why
// the keys below begin with "data/r/".
std::shared_ptr<Node> Tree(const peers::StoredCloud& files)
{
    return CloudLoader::LoadHierarchyOnly(DataOf(std::make_shared<FilesInMemory>(files)));
}
// Parents come before their children, and children in the order of their digits. The root's own
// name is empty, so "r" is put in front.
std::vector<std::string> Names(Node& root)
{
    std::vector<std::string> names;
    ForEachNode(root, [&](Node& node) { names.push_back("r" + node.name); });
    return names;
}

} // namespace

TEST(CloudFiles, ADescriptionIsReadWithYUp)
{
    const auto data = PointCloudMetaData::ReadFromJson(DESCRIPTION, false);
    // The file's y and z change places: its lower corner (0, 1, 2) becomes (0, 2, 1), and (8, 9,
    // 10) becomes (8, 10, 9).
    EXPECT_EQ(data.boundingBox, BoundingBox(0, 2, 1, 8, 10, 9));
    EXPECT_EQ(data.tightBoundingBox, data.boundingBox) << "where the file has none";
    // With true the box is moved to the origin. Each side is 8 long, hence -4 to 4.
    EXPECT_EQ(PointCloudMetaData::ReadFromJson(DESCRIPTION, true).boundingBox,
              BoundingBox(-4, -4, -4, 4, 4, 4));
}

TEST(CloudFiles, ABrokenDescriptionSaysWhatIsWrong)
{
    // An empty second text matches any message, so those cases ask only for the type of the
    // exception. 1e999 is valid JSON syntax but too large for a double.
    const std::pair<std::string, const char*> cases[] = {
        {"var cloud = 5;", ""},
        {With("boundingBox", "box"), "lacks \"boundingBox\""},
        {With("\"ux\":8", "\"ux\":1e999"), ""},
        {With("0.001", "1e999"), ""},
        {With("\"scale\":0.001,", ""), "lacks \"scale\""},
        {With(":5", ":0"), "\"hierarchyStepSize\" is below 1"},
        {With("[\"POSITION_CARTESIAN\",\"COLOR_PACKED\"]", "\"LAZ\""), "LAZ can't be read"},
        {With("COLOR_PACKED", "POSITION_CARTESIAN"), "POSITION_CARTESIAN twice"}};
    for (const auto& [text, says] : cases)
        try {
            // Only BadRecord counts as a refusal. Another exception leaves the loop and fails the
            // test.
            PointCloudMetaData::ReadFromJson(text, false);
            ADD_FAILURE() << "accepted: " << text;
        } catch (const BadRecord& refused) {
            EXPECT_THAT(refused.what(), HasSubstr(says));
        }
}

TEST(CloudFiles, AMadeCloudIsReadWhole)
{
    constexpr int POINTS = 30'000;
    auto reader = std::make_shared<FilesInMemory>(peers::MakeCloud(POINTS));
    auto data = std::make_shared<PointCloudMetaData>(CloudLoader::LoadMetaData(reader, false));
    const BoundingBox tight = data->tightBoundingBox;
    auto root = CloudLoader::LoadHierarchyOnly(data);
    int points = 0, outside = 0, deepest = 0;
    ForEachNode(*root, [&](Node& node) {
        CloudLoader::LoadPointsForNode(node);
        // The count in the hierarchy and the number of points unpacked from the node's own file
        // have to agree.
        EXPECT_EQ(node.pointCount, int(node.listed_points));
        points += node.pointCount;
        deepest = std::max(deepest, node.GetLevel());
        for (const Vector3& vertex : node.points->verticesToStore) {
            // Vertices are stored relative to the lower corner of their node's box, so that corner
            // is added back before comparing with the whole cloud.
            const Vector3d at = Vector3d(vertex) + node.boundingBox.Min();
            constexpr double ROUNDED = 0.002;
            const Vector3d low = at - tight.Min(), high = tight.Max() - at;
            // The smallest of the six distances to the faces is negative once a point lies beyond
            // any of them. The comparison adds 1 for such a point and 0 otherwise.
            outside += std::min({low.x, low.y, low.z, high.x, high.y, high.z}) < -ROUNDED;
        }
    });
    EXPECT_EQ(points, POINTS);
    EXPECT_EQ(outside, 0);
    EXPECT_GT(deepest, 2) << "so that there was more than one hierarchy file";
}

TEST(CloudFiles, PointsMayHaveMoreAttributes)
{
    auto data = DataOf(nullptr);
    // A point takes 16 bytes here, 12 for the position and 4 for the colour. With a scale of 0.001
    // and y up, (100, 200, 300) becomes (0.1, 0.3, 0.2), and 0xff8000 becomes 255, 128, 0 with
    // full alpha.
    peers::Bytes file = peers::PointFile({{100, 200, 300, 0xff8000}, {400, 500, 600, 0x102030}});
    const auto check = [&](uint32_t listed) {
        const NodePoints points = CloudLoader::Unpack(RawBytes(file), *data, listed);
        EXPECT_THAT(points.verticesToStore,
                    ElementsAre(Vector3(0.1f, 0.3f, 0.2f), Vector3(0.4f, 0.6f, 0.5f)));
        EXPECT_THAT(points.colorsToStore,
                    ElementsAre(ElementsAre(255, 128, 0, 255), ElementsAre(16, 32, 48, 255)));
    };
    // Nothing is listed, yet both points are expected, so the count has to come from the size of
    // the file: 32 / 16 = 2.
    check(0);
    file.insert(file.end(), 8, 0); // a rest is ignored
    check(2);
    // The half point goes first, or the bytes added below would land in the wrong place. A normal
    // takes two bytes, so the second point now starts at 18 and the file is 36 long.
    file.resize(32);
    data->pointAttributes.push_back("NORMAL_SPHEREMAPPED");
    file.insert(file.begin() + 16, {7, 7});
    file.insert(file.end(), {7, 7});
    check(2);
}

TEST(CloudFiles, FoldersFollowTheNames)
{
    auto data = DataOf(nullptr);
    data->hierarchyStepSize = 2;
    // Each full group of two digits makes a folder, and a started group makes none: "012" stays in
    // 01, while "0123" goes down to 01/23.
    const std::pair<const char*, const char*> cases[] = {{"", "data/r/r.bin"},
                                                         {"0", "data/r/r0.bin"},
                                                         {"01", "data/r/01/r01.bin"},
                                                         {"012", "data/r/01/r012.bin"},
                                                         {"0123", "data/r/01/23/r0123.bin"}};
    for (const auto& [name, path] : cases)
        EXPECT_EQ(CloudLoader::PathOf(Node(name, data, {}), ".bin"), path);
}

TEST(CloudFiles, ABrokenTreeEnds)
{
    const std::string root = "data/r/r.hrc";
    // A node takes five bytes, the first being a mask of its children: 5 is binary 101, so
    // children 0 and 2 exist. The two records after it belong to them.
    EXPECT_THAT(Names(*Tree({{root, {5, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}}})),
                ElementsAre("r", "r0", "r2"));
    EXPECT_THAT(Names(*Tree({})), ElementsAre("r")) << "no file";
    // Eight bytes hold one whole record and three bytes of the next. The mask 3 of r0 would give
    // it two children, but an incomplete record isn't used, and the nodes named by the root stay.
    EXPECT_THAT(Names(*Tree({{root, {5, 0, 0, 0, 0, 3, 0, 0}}})), ElementsAre("r", "r0", "r2"))
        << "cut in the second node";

    peers::Bytes chain;
    // Mask 1 gives every node a single child 0, so the tree would be a thousand levels deep.
    for (int i = 0; i < 1000; ++i)
        chain.insert(chain.end(), {1, 0, 0, 0, 0});
    EXPECT_THROW(Tree({{root, chain}}), BadRecord) << "too deep";
}

// ── Over the link ──

TEST(PointCloudNetworkReader, AsksOnceForEachFile)
{
    std::vector<std::string> asked;
    PointCloudNetworkReader reader("pc", [&](const Record& record) {
        asked.push_back(record->ToJson());
        return true;
    });
    const RawBytes content(std::vector<uint8_t>{1, 2, 3});
    reader.ReadAllBytes("a.bin", true);
    reader.ReadAllBytes("a.bin", true);
    // The file's name fits but the cloud's doesn't. If this were taken as the answer, the read
    // below would get no bytes instead of three.
    reader.GotData("older cloud", "a.bin", RawBytes());
    // The answer may come before or after the read starts to wait, and either order has to give
    // the content.
    std::thread desktop([&] { reader.GotData("pc", "a.bin", content); });
    EXPECT_THAT(reader.ReadAllBytes("a.bin", false), SizeIs(3));
    desktop.join();
    EXPECT_THAT(asked,
                ElementsAre(R"({"cmd":"point_cloud_read","basepath":"pc","relname":"a.bin"})"));

    reader.GotData("pc", "early.hrc", content);
    EXPECT_THAT(reader.ReadAllBytes("early.hrc", false), SizeIs(3));
    EXPECT_THAT(asked, SizeIs(1)) << "it had come unasked";
    reader.GotData("pc", "early.bin", content);
    // Unlike the .hrc above, this file was dropped when it came unasked, so it has to be requested
    // now.
    reader.ReadAllBytes("early.bin", true);
    EXPECT_THAT(asked, SizeIs(2)) << "only the tree's files are kept";
}

TEST(PointCloudNetworkReader, NobodyWaitsOnceItIsClosed)
{
    PointCloudNetworkReader reader("pc", [](const Record&) { return false; });
    // Nothing will ever arrive, so only Close can end the read. It may run before the read begins,
    // which must then throw as well.
    std::thread clearing([&] { reader.Close(); });
    EXPECT_THROW(reader.ReadAllBytes("r.bin", false), ReaderClosed);
    clearing.join();
}

TEST(PointCloudLocalReader, NamesAMissingFile)
{
    PointCloudLocalReader reader("/nowhere");
    // A ping for a missing file stays silent, and only a real read reports it.
    EXPECT_THAT(reader.ReadAllBytes("cloud.js", true), IsEmpty());
    EXPECT_THROW(reader.ReadAllBytes("cloud.js", false), std::filesystem::filesystem_error);
}
