#pragma once
// The overlays of one owner, drawn afresh as often as it likes:
//
//     list.Start();
//     list.NextOverlay(template)->SetPosition(…);   // again and again
//     list.Done();                                  // what wasn't drawn again hides
//
// Whoever draws the same templates in the same order gets the same objects again and creates none.
// They hang below the model, so their coordinates are the model's. Main thread.

#include <map>
#include <string>
#include <vector>

#include "tools/overlays/Overlay.h"

class OverlayList {
public:
    explicit OverlayList(const std::string& name, engine::Ref<engine::Transform> parent = {});
    ~OverlayList() { Destroy(); }
    OverlayList(const OverlayList&) = delete;

    void Start();
    template <class T>
    engine::Ref<T> NextOverlay(engine::Ref<T> overlay_template)
    {
        return _NextOverlay(overlay_template).template As<T>();
    }
    engine::Ref<Overlay> _NextOverlay(engine::Ref<Overlay> overlay_template);
    void Done();
    void Destroy();

    // Keeps an overlay as it is, whatever is drawn later, until it is let go by its tag. Call it
    // right after the overlay was handed out.
    void FreezeMostRecentOverlay(Overlay& ov, int numeric_tag);
    void UnfreezeOverlay(int numeric_tag); // std::out_of_range for a tag that isn't frozen
    void CancelCurrentOverlays();          // draws anew from the first one
    std::vector<engine::Ref<Overlay>> EnumCurrentOverlays() const; // drawn so far in this pass
    std::vector<engine::Ref<Overlay>> EnumActiveOverlays() const;  // of the last whole pass
    engine::Ref<engine::SceneObject> GetParent() const { return parent; }
    void SetTransformScale(float scale);
    void SerializeOverlays(ISerialization& ser) const;

private:
    engine::Ref<Overlay> Make(engine::Ref<Overlay> overlay_template, int index);
    engine::Ref<engine::SceneObject> parent;
    std::vector<engine::Ref<Overlay>> list;
    std::map<int, int> frozen_overlays; // tag, place in the list
    int current = -1;                   // the next place; -1: no pass is open
    int n_actives = 0;                  // places used by the last pass
};
