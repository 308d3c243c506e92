/*
 * Adds menu entries for removing the section plane and the tape measure's guide, each only while
 * there is one, and has the tape measure draw its guide.
 */
#include "notes/MeasuringLines.h"

#include "core/Offered.h"
#include "notes/SectionPlane.h"
#include "notes/T_TapeMeasure.h"

void MeasuringLines::Offer()
{
    static RunState<MeasuringLines> lines;
    ::Offer<IMeasuringLines>(&*lines);
}

void MeasuringLines::AddSectionPlaneCommands(std::vector<PopupMenuItem>& items)
{
    // Holds only for a fixed plane, so the entry is missing while the plane is being moved.
    if (SectionPlane::Current().TryGetSectionPlane())
        items.emplace_back("remove section plane",
                           [] { SectionPlane::Current().EraseSectionPlane(); });
}

void MeasuringLines::AddGuidePointCommands(std::vector<PopupMenuItem>& items)
{
    const InputPointRef& guide = SnappingTool::explicit_guide_point();
    if (!guide)
        return;
    // The command asks for the guide's slot again when it is chosen, so it clears whatever guide
    // is set then.
    items.emplace_back(
        guide->HasForcedLineDirection() ? "remove guide line" : "remove guide point",
        [] { SnappingTool::explicit_guide_point() = nullptr; },
        "The guide point and guide line are the\nyellow sphere and dashed line placed\nwith the "
        "Tape Measure tool");
}

void MeasuringLines::OverlayGuide()
{
    if (auto tape_measure = ToolBase::FindTool<T_TapeMeasure>())
        tape_measure->AddOverlayExplicitGuidePoint();
}
