#include "settings/LayersAndScenes.h"

#include "core/Offered.h"

static RunState<LayersAndScenes> news;

engine::Event<>& LayersAndScenes::LayersChanged()
{
    return news->layers;
}
engine::Event<>& LayersAndScenes::ScenesChanged()
{
    return news->scenes;
}

LayersAndScenes::LayersAndScenes()
{
    Offer<ILayersAndScenes>(this);
}
LayersAndScenes::~LayersAndScenes()
{
    TakeBack<ILayersAndScenes>(this);
}
