// The road of a model, and what may go wrong on it.
#include "engine/frame/Drive.h"
#include "geometry/FaceDefinition.h"
#include "link/LinkTest.h"
#include "model/DisplayOptions.h"

using namespace engine;
using peers::Json;
using peers::Peer;

namespace {

class Loading : public LinkTest {};

QCommand Record(const peers::Frame& frame)
{
    QCommand command;
    FromJson(frame.record.dump(), command);
    command.rawdata = RawBytes(frame.raw);
    return command;
}

peers::Model Temporary(const char* id) // the square, under an id that the desktop may repeat
{
    peers::Model model = peers::MakeSquare();
    model.frames.at(0).record["history"] = {id};
    return model;
}

TEST_F(Loading, ASquareBecomesAFace)
{
    Peer peer;
    Connect(peer);
    ASSERT_TRUE(Load(peer, peers::MakeSquare()));
    auto access = Content().WaitReadAccess();
    const auto cdef = access->CurrentCDef();
    ASSERT_EQ(cdef->FacesEdges().size(), 1u);
    const auto face = std::dynamic_pointer_cast<FaceDefinition>(cdef->FacesEdges()[0]);
    ASSERT_TRUE(face);
    EXPECT_EQ(face->plane.normal, Vector3d(0, 1, 0));
    const Vector3d corners[] = {{0, 0, 0}, {1, 0, 0}, {1, 0, 1}, {0, 0, 1}};
    for (size_t i = 0; i < 4; i++)
        EXPECT_LT(Vector3d::Distance(face->loop[i], corners[i]), 1e-12);
    EXPECT_EQ(Root().transform->Position(), Vector3(-0.5f, 0.05f, -0.5f));
}

TEST_F(Loading, AModelWithoutBoundsIsRefusedAndTheOldOneStays)
{
    Peer peer;
    Connect(peer);
    ASSERT_TRUE(Load(peer, peers::MakeSquare()));
    const auto before = Root().geometry;
    LogLines log;
    const Json bad[] = {{{"cmd", "clearmodel"}, {"v", {1}}},
                        {{"cmd", "clearmodel"}, {"v", {1}}, {"transform", {0, 0, 0, 1, 1}}},
                        {{"cmd", "clearmodel"}}};
    for (const Json& record : bad)
        peer.Send({record, {}});
    peer.Send({{{"cmd", "debug"}, {"name", "behind them"}}, {}});
    ASSERT_TRUE(FramesUntil([&] { return log.Has("behind them"); }));
    EXPECT_EQ(Root().geometry, before);
    EXPECT_FALSE(before->bkgnd_thread->IsShutdown());
    EXPECT_EQ(Hub().model_is_updating, false);
}

TEST_F(Loading, TheEndOfTheFirstModelDoesNotCountForTheSecond)
{
    Peer peer;
    Connect(peer);
    peer.SendModel(peers::MakeSquare(), "texturescomplete");
    peer.SendModel(peers::MakeTown(), "modelcomplete");
    auto is_town = [&] { return !Root().all_scenes.empty(); };
    ASSERT_TRUE(FramesUntil(is_town));
    Frames(200);
    EXPECT_EQ(Hub().model_is_updating, true);
    EXPECT_EQ(SceneLoader::Get<SplashScreen>()->Level(), SplashScreen::ShowLevel::Step1);
}

TEST_F(Loading, ALinkLostDuringALoadKeepsNobodyWaiting)
{
    for (const char* cut : {"setentities", "modelcomplete", "texturescomplete"}) {
        Peer peer;
        Connect(peer);
        const auto before = Root().geometry;
        peer.SendModel(peers::MakeSquare(), cut);
        peer.Flush();
        ASSERT_TRUE(FramesUntil([&] { return Root().geometry != before; }));
        rooms.texts.clear();
        peer.Close();
        ASSERT_TRUE(FramesUntil([&] { return Hub().model_is_updating == false; })) << cut;
        EXPECT_TRUE(FramesUntil([&] {
            return !SceneLoader::Get<SplashScreen>()->object->ActiveSelf();
        })) << cut;
        EXPECT_EQ(rooms.texts, std::vector<std::string>{"Lost\nSkUp"}) << cut;
        EXPECT_FALSE(Content().textures_complete) << "a part must not be saved as the whole";
    }
    // After a whole load there is nothing to tell.
    Peer peer;
    Connect(peer);
    ASSERT_TRUE(Load(peer, peers::MakeSquare()));
    rooms.texts.clear();
    LogLines log;
    peer.Close();
    ASSERT_TRUE(FramesUntil([&] { return log.Has("Lost connection"); }));
    Frames(3);
    EXPECT_TRUE(rooms.texts.empty());
}

TEST_F(Loading, ATemporaryModelSentAgainOverANewLinkCanBeUpdated)
{
    Peer first, second;
    Connect(first);
    ASSERT_TRUE(Load(first, Temporary("t")));
    const auto geometry = Root().geometry;
    Connect(second);
    peers::Model again = Temporary("t");
    second.SendModel(again, "modelcomplete");
    second.Send({{{"cmd", "updatecomplete"}}, {}});
    ASSERT_TRUE(FramesUntil([&] { return Hub().model_is_updating == true; }));
    EXPECT_TRUE(FramesUntil([&] { return Hub().model_is_updating == false; }));
    EXPECT_EQ(Root().geometry, geometry);
}

TEST_F(Loading, ATemporaryModelThatBreaksOffWhenSentAgainIsAPart)
{
    for (const char* cut : {"start_update", "modelcomplete"}) {
        Peer first, second, third;
        Connect(first);
        ASSERT_TRUE(Load(first, Temporary(cut)));
        Connect(second);
        second.SendModel(Temporary(cut), cut);
        second.Flush();
        second.Close();
        EXPECT_TRUE(FramesUntil([&] { return !Content().textures_complete; })) << cut;
        EXPECT_FALSE(Content().WaitsForMore()) << cut;
        Connect(third);
        third.SendModel(Temporary(cut));
        EXPECT_TRUE(FramesUntil([&] { return Content().textures_complete.load(); })) << cut;
    }
}

TEST_F(Loading, ALocalModelIsNotRefilledByATemporaryOne)
{
    Peer peer;
    Connect(peer);
    ASSERT_TRUE(Load(peer, Temporary("t")));
    NetworkConn::NewModel local;
    local.min_max = {{0, 0, 0}, {1, 1, 1}};
    Hub().CmdClearModel(nullptr, local, true);
    Hub().SetStandaloneHandler(std::make_shared<LocalEngine>());
    const auto geometry = Root().geometry;
    peer.SendModel(Temporary("t"));
    ASSERT_TRUE(FramesUntil([&] { return Root().geometry != geometry; }));
    EXPECT_FALSE(Hub().IsStandaloneEditing());
}

TEST_F(Loading, ALocalFileStopsWhereAnotherModelTakesItsPlace)
{
    const auto file = peers::MakeSquare().frames;
    for (size_t i = 0; i < 4; i++)
        Hub().ProcessLoadingCommandFromStandalone(Record(file[i]));
    Peer peer;
    Connect(peer);
    const auto geometry = Root().geometry;
    peer.SendModel(peers::MakeSquare(), "start_update");
    ASSERT_TRUE(FramesUntil([&] { return Root().geometry != geometry; }));
    EXPECT_THROW(Hub().ProcessLoadingCommandFromStandalone(Record(file[4])), BadRecord);
}

TEST_F(Loading, WhoHasNotBegunAModelChangesNothingInIt)
{
    for (const auto& frame : peers::MakeSquare().frames)
        Hub().ProcessLoadingCommandFromStandalone(Record(frame));
    ASSERT_TRUE(FramesUntil([&] { return Hub().model_is_updating == false; }));
    const auto allowed = Root().allowed_actions;
    rooms.selection = {1};
    bool lesson_began = false; // it takes tools away
    InboundCommands::Fill("start_tutorial", [&](const Inbound&) { lesson_began = true; });
    Peer stranger;
    Connect(stranger);
    auto emptied = peers::MakeSquare().AsUpdate();
    emptied.at(1).raw.clear();
    emptied.at(1).record.erase("rawlength");
    for (const auto& frame : emptied)
        stranger.Send(frame);
    stranger.Send({{{"cmd", "setconfig"}, {"name", "allowed_actions"}, {"v", {1}}}, {}});
    stranger.Send({{{"cmd", "start_tutorial"}, {"id", 0}}, {}});
    for (const char* cmd : {"selection", "selection_client"})
        stranger.Send({{{"cmd", cmd}, {"id", 0}, {"id_list", Json::array()}}, {}});
    LogLines log;
    stranger.Send({{{"cmd", "debug"}, {"name", "behind them"}}, {}});
    ASSERT_TRUE(FramesUntil([&] { return log.Has("behind them"); }));
    ASSERT_TRUE(engine::inner::WaitUntilIdle(60));
    EXPECT_EQ(Content().WaitReadAccess()->CurrentCDef()->FacesEdges().size(), 1u);
    EXPECT_EQ(Root().allowed_actions, allowed);
    EXPECT_EQ(rooms.selection, std::vector{1});
    EXPECT_FALSE(lesson_began);
    InboundCommands::Fill("start_tutorial", {});

    auto own = peers::MakeSquare();
    std::erase_if(own.frames, [](const auto& frame) { return frame.record["cmd"] == "setconfig"; });
    ASSERT_TRUE(Load(stranger, own));
    EXPECT_FALSE(Root().allowed_actions[Model::AA_EDITING]) << "what it has set is for its own";
}

TEST_F(Loading, ALocalFileLeavesTheLinkInItsEarlyMode)
{
    Peer peer;
    Connect(peer);
    Hub().ExecuteDirectOperation(NewRecord<StatEvent::KPingEvent>()); // waits for the writer
    for (const auto& frame : peers::MakeSquare().frames)
        Hub().ProcessLoadingCommandFromStandalone(Record(frame));
    ASSERT_TRUE(FramesUntil([&] { return Hub().model_is_updating == false; }));
    EXPECT_FALSE(peer.Wait({{"cmd", "stat"}}, 0.1));
    peer.Send({{{"cmd", "texturescomplete"}}, {}});
    auto came = [&] { return peer.Wait({{"cmd", "stat"}}, 0).has_value(); };
    EXPECT_TRUE(FramesUntil(came));
}

TEST_F(Loading, CutEntityStreamsOnlyCostTheirOwnDefinition)
{
    Peer peer;
    Connect(peer);
    ASSERT_TRUE(Load(peer, peers::MakeSquare()));
    const auto whole = peers::MakeSquare().AsUpdate();
    auto update = [&](const peers::Bytes& raw) {
        auto frames = whole;
        frames.at(1).raw = raw;
        frames.at(1).record.erase("rawlength");
        for (const auto& frame : frames)
            peer.Send(frame);
        const bool began = FramesUntil([&] { return Hub().model_is_updating == true; });
        return began && FramesUntil([&] { return Hub().model_is_updating == false; });
    };
    const peers::Bytes& payload = whole.at(1).raw;
    for (size_t cut = 0; cut < payload.size(); cut += 72)
        ASSERT_TRUE(update({payload.begin(), payload.begin() + static_cast<ptrdiff_t>(cut)}));
    for (double header : {std::nan(""), -1024.0, 1025.0, 1e300}) {
        peers::Bytes bad = payload;
        std::memcpy(bad.data(), &header, 8);
        ASSERT_TRUE(update(bad));
    }
    ASSERT_TRUE(update(payload));
    EXPECT_EQ(Content().WaitReadAccess()->CurrentCDef()->FacesEdges().size(), 1u);
}

TEST_F(Loading, DeferredWorkRunsOnceTheModelIsWhole)
{
    Peer peer;
    Connect(peer);
    ASSERT_TRUE(Load(peer, peers::MakeSquare()));
    std::vector<int> ran;
    Hub().DoWhenNotUpdating(NetworkConn::DU_REUPDATE, [&] { ran.push_back(0); });
    EXPECT_EQ(ran, std::vector<int>{0}) << "at once";
    peer.SendModel(peers::MakeSquare(), "updatecomplete", {}, true);
    ASSERT_TRUE(FramesUntil([&] { return Hub().model_is_updating == true; }));
    Hub().DoWhenNotUpdating(NetworkConn::DU_CHANGELAYERS, [&] { ran.push_back(3); });
    Hub().DoWhenNotUpdating(NetworkConn::DU_REUPDATE, [&] { ran.push_back(1); });
    Hub().DoWhenNotUpdating(NetworkConn::DU_REUPDATE, [&]() {
        ran.push_back(2);
        throw std::runtime_error("one that fails keeps no other away");
    });
    peer.Continue();
    ASSERT_TRUE(FramesUntil([&] { return Hub().model_is_updating == false; }));
    EXPECT_EQ(ran, (std::vector{0, 2, 3}));
}

TEST_F(Loading, AChangeOfWhatIsHiddenClosesNoGroup)
{
    Peer peer;
    Connect(peer);
    peers::BoxLook look;
    look.groups = {{{3, 0, 0}}};
    ASSERT_TRUE(Load(peer, peers::MakeBox(look)));
    Root().StartUpdate({}, std::vector<double>{41}, {});
    Content().bkgnd_thread->RFlush(false);
    ASSERT_TRUE(FramesUntil([&] { return !Content().CurrentGroupIsTopLevel(); }));
    Hub().HideRestOfModelSettingChanged();
    ASSERT_TRUE(engine::inner::WaitUntilIdle(60));
    EXPECT_FALSE(Content().CurrentGroupIsTopLevel());
}

TEST_F(Loading, WhatLiesAroundAnOpenedGroupHidesAlsoWithoutADesktop)
{
    Peer peer;
    Connect(peer);
    peers::BoxLook look;
    look.groups = {{{3, 0, 0}}};
    ASSERT_TRUE(Load(peer, peers::MakeBox(look)));
    Root().StartUpdate({}, std::vector<double>{41}, {});
    Content().bkgnd_thread->RFlush(false);
    Hub().ShutdownConn();
    for (bool hide : {true, false}) {
        DisplayOptions::Current().option_hide_rest_of_model = hide;
        Hub().HideRestOfModelSettingChanged();
        ASSERT_TRUE(engine::inner::WaitUntilIdle(60));
        EXPECT_EQ(Content().topggeom->visibility == GroupGeometry::Visibility::Hidden, hide);
    }
}

TEST_F(Loading, LayersAndFoldersKeepWhatTheUserExpanded)
{
    QCommand record;
    record.cmd = "layers";
    record.names = {"Layer0", "Walls", "Roof"};
    record.id_list = {1, 1, 0};
    record.history = {"12,0,1,2,9!:A:B", "no colon", "7:too few"};
    for (int again = 0; again < 2; again++) {
        Hub().ProcessIncomingLocalCommand(nullptr, record, false);
        const auto& layers = Root().all_layers;
        ASSERT_EQ(layers.size(), 3u);
        EXPECT_FALSE(layers[0]->folder);
        const auto folder = layers[1]->folder;
        ASSERT_TRUE(folder);
        EXPECT_EQ(folder, layers[2]->folder);
        EXPECT_EQ(folder->name, "A:B");
        EXPECT_EQ(folder->entity_id, 12);
        EXPECT_FALSE(folder->self_visible);
        EXPECT_EQ(folder->expanded, again == 1);
        folder->expanded = true;
    }
    // Half a record changes nothing.
    record.id_list.pop_back();
    EXPECT_ANY_THROW(Hub().ProcessIncomingLocalCommand(nullptr, record, false));
    EXPECT_EQ(Root().all_layers.size(), 3u);
}

TEST_F(Loading, FoldersInEachOtherEndSomewhere)
{
    QCommand record;
    record.cmd = "layers";
    record.names = {"Innermost"};
    record.id_list = {1};
    for (int folder = 1; folder <= 300'000; folder++)
        record.history.push_back(std::to_string(folder) + "," + std::to_string(folder - 1) +
                                 (folder == 300'000 ? ",0:Folder" : ":Folder"));
    Hub().ProcessIncomingLocalCommand(nullptr, record, false);
    int depth = 0;
    for (auto around = Root().all_layers.at(0)->folder; around; around = around->folder)
        depth++;
    EXPECT_EQ(depth, 100);
}

TEST_F(Loading, NoRecordStopsTheProgram)
{
    const char* commands[] = {"mouse",
                              "clearmodel",
                              "materials",
                              "material",
                              "texture",
                              "start_update",
                              "setentities",
                              "addentities",
                              "remove_cdefs",
                              "modelcomplete",
                              "updatecomplete",
                              "auto_transform_cdefs_done",
                              "texturescomplete",
                              "cancelwait",
                              "selection",
                              "selection_client",
                              "layers",
                              "scenes",
                              "set_scene",
                              "set_scene_shadow_info",
                              "shadow_info",
                              "setconfig",
                              "model_filename",
                              "model_filename_save",
                              "text_on_controller",
                              "load_remote_model",
                              "debug",
                              "",
                              "nonsense"};
    const Json contents[] = {
        Json::object(),
        {{"id", -1}, {"v", {1e300}}, {"id_list", {-5}}, {"names", {""}}, {"history", {"!:", ",:"}}},
        {{"id", 2147483647},
         {"undone_ops", -7},
         {"name", "allowed_actions"},
         {"v", {-1e300, 1e9, 0, 0, 0}},
         {"transform", {1e300, 1e300, 1e300, 1, 1, 1}},
         {"names", {"a", "a"}},
         {"id_list", {2147483647, 2147483647, 1}}}};
    Peer peer;
    Connect(peer);
    for (bool with_model : {false, true}) {
        if (with_model)
            ASSERT_TRUE(Load(peer, peers::MakeSquare()));
        for (const Json& content :
             std::span(contents).subspan(with_model ? 1 : 0, with_model ? 2 : 1))
            for (const char* cmd : commands) {
                Json record = content;
                record["cmd"] = cmd;
                peer.Send({record, peers::Bytes(24, 0xff)});
            }
        LogLines log;
        peer.Send({{{"cmd", "debug"}, {"name", "behind them"}}, {}});
        ASSERT_TRUE(FramesUntil([&] { return log.Has("behind them"); }));
    }
    ASSERT_TRUE(Load(peer, peers::MakeSquare()));
    EXPECT_EQ(Content().WaitReadAccess()->CurrentCDef()->FacesEdges().size(), 1u);
}

} // namespace
