#pragma once
// What the pages of settings do with news about the open model. Their room implements and offers
// this (core/Offered.h). Main thread.

class ILayersAndScenes {
public:
    virtual ~ILayersAndScenes() = default;
    virtual void UpdatedLayerList() = 0;
    virtual void UpdatedSceneList() = 0;
};
