#pragma once
// How a desktop finds the headset: it asks the local network, is answered, and connects.

#include <cstdint>
#include <memory>

#include "engine/platform/Net.h"
#include "engine/scene/Template.h"

class ExtraUnityAndroid : public engine::DataAsset {
public:
    engine::Ref<engine::SceneObject> cloudOpenCmdPrefab; // the toolbox's "Main Menu"

    // Opens the listener and answers on both UDP ports until the end of the program: on `port` from
    // any interface, on `multicast_port` from each one, with its group.
    static std::unique_ptr<engine::TcpListener> StartListeningOnPort(uint16_t port,
                                                                     uint16_t multicast_port);
};
