#include "link/LinkTest.h"

#include "Patience.h"
#include "engine/scene/Template.h"

using namespace engine;

ENGINE_SCENE("Scene 1", [] { BuildTestScene({"model", "core", "render", "link"}, 1.7f); })

LinkTest::LinkTest()
{
    Offer<IUserSide>(&rooms);
    Offer<IToolSide>(&rooms);
    Offer<ISelectionSide>(&rooms);
    Offer<IStartupSteps>(&rooms);
    Settings::Put("port", std::to_string(TcpListener::OpenEarly(0)));
    Scenes::Load("Scene 1");
    Frames(4);
}

LinkTest::~LinkTest()
{
    for (int i = Scenes::Count(); i-- > 0;)
        Scenes::Unload(Scenes::At(i));
    Frame::Step(0);
    TakeBack<IUserSide>(&rooms); // the end of the run still posts actions
    TakeBack<IToolSide>(&rooms);
    TakeBack<ISelectionSide>(&rooms);
    TakeBack<IStartupSteps>(&rooms);
}

void LinkTest::Connect(peers::Peer& peer, bool early)
{
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        throw std::runtime_error("no socket pair");
    peer.Use(ends[0]);
    Hub().AcceptedCloudConnection(std::make_shared<SocketBinaryConnection>(
                                      std::make_unique<TcpSocket>(SocketHandle(ends[1]))),
                                  nullptr, early);
}

void LinkTest::Frames(int count)
{
    for (int i = 0; i < count; i++)
        Frame::Step(1 / 72.0);
}

bool LinkTest::FramesUntil(const std::function<bool()>& holds)
{
    const auto end = std::chrono::steady_clock::now() + PATIENCE;
    while (!holds()) {
        if (std::chrono::steady_clock::now() > end)
            return false;
        Frame::Step(1 / 72.0);
    }
    return true;
}

bool LinkTest::Load(peers::Peer& peer, const peers::Model& model)
{
    const auto before = Root().geometry;
    peer.SendModel(model);
    return FramesUntil([&] {
        return Root().geometry != before && Content().textures_complete &&
               Hub().model_is_updating == false &&
               SceneLoader::Get<SplashScreen>()->Level() <= SplashScreen::ShowLevel::Ready;
    });
}
