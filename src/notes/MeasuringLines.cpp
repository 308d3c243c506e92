#include "notes/MeasuringLines.h"

#include "core/Offered.h"
#include "notes/SectionPlane.h"

void MeasuringLines::Offer()
{
    static RunState<MeasuringLines> lines;
    ::Offer<IMeasuringLines>(&*lines);
}

void MeasuringLines::AddSectionPlaneCommands(std::vector<PopupMenuItem>& items)
{
    if (SectionPlane::Current().TryGetSectionPlane())
        items.emplace_back("remove section plane",
                           [] { SectionPlane::Current().EraseSectionPlane(); });
}

void MeasuringLines::AddGuidePointCommands(std::vector<PopupMenuItem>&) {}
void MeasuringLines::OverlayGuide() {}
