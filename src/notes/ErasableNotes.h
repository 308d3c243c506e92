#pragma once
// Strokes and labels, for the eraser tool. Main thread.

#include "tools/drawing/IErasableNotes.h"

class ErasableNotes final : public IErasableNotes {
public:
    static void Offer(); // when the program starts

    std::optional<Vector3d> HoverOverNodeLine(const Vector3d& position,
                                              double distance_max) const override;
    std::unique_ptr<Erasure> StartErasing() override;
    std::optional<Label> PickTextEntity(engine::Vector3 place_in_room) const override;
    void HighlightForErase(const Label& label) override;
    void Erase(const Label& label) override;
};
