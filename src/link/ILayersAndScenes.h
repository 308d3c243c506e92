#pragma once
// What the pages of settings and the select tool do with news about the open model. Their rooms
// implement and offer this (core/Offered.h). Main thread.

#include <string>

class ILayersAndScenes {
public:
    virtual ~ILayersAndScenes() = default;
    virtual void UpdatedLayerList() = 0;
    virtual void UpdatedSceneList() = 0;
    virtual void ExecuteSave(const std::string& file_name) = 0; // asks the desktop
};
