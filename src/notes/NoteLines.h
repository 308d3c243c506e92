#pragma once
// All freehand strokes of the open model, by their keys: draws them, and finds them under a hand.
// They come from the desktop, from the headset's own engine, and from the note tool.
//
// Strokes on hidden tags are kept, but neither drawn nor found. So are those that were erased here,
// until the desktop says so, too.
//
// Points are metres in the model. Main thread.

#include <functional>

#include "core/OrderedMap.h"
#include "files/IShownStrokes.h"
#include "standalone/IUpperSides.h"
#include "tools/overlays/NoteRibbons.h"
#include "wire/RawBytes.h"

class NoteLines : public engine::Component,
                  public NoteRibbons,
                  public INoteDisplay,
                  public IShownStrokes {
public:
    struct NodeLinePoint : BVHNodeSegment {
        int line_key;
        int index; // of the segment in its stroke
        NodeLinePoint(engine::Vector3 pt1, engine::Vector3 pt2, int line_key, int index)
            : BVHNodeSegment(pt1, pt2), line_key(line_key), index(index)
        {
        }
    };

    // ── The strokes ──
    void ClearNoteLines();
    // All there are. With bytes, the strokes' points are read from them: BadRecord if they don't
    // fit, and then there are none.
    void SetNoteLines(std::vector<QNoteLine> lines, const RawBytes& rawdata);
    void SetNoteLines(const std::vector<QNoteLine>& lines) override;
    void SetNoteLinesDelta(const QCommand& record);
    const QNoteLine& AddNewNoteLine(uint32_t color, std::vector<engine::Vector3> points,
                                    const std::string& layer, float scale_adjustment);
    const QNoteLine* FetchQNoteLine(int key) const; // or none
    void HideNoteLine(int key);                     // erased here
    std::vector<QNoteLine> Strokes() override;

    // ── Under a hand ──
    std::optional<Vector3d> HoverOverNodeLine(const Vector3d& position, double distance_max) const;
    using SelectSegment = std::function<void(const std::shared_ptr<NodeLinePoint>& segment)>;
    void HoverOverSegments(const Vector3d& position, double distance_max,
                           const SelectSegment& select) const;

    void OnCreated() override;
    void OnDestroyed() override;

private:
    struct Ribbon { // some strokes of one colour, in one mesh
        engine::Owned<engine::Mesh> mesh;
        BrokenLineRenderer lines;
        engine::Ref<engine::SceneObject> object;
        int shown = 0; // strokes
    };
    struct Stroke {
        QNoteLine line;
        bool on_hidden_tag = false, erased = false;
        std::shared_ptr<Ribbon> ribbon; // none: not drawn
        int first_vertex = -1;
        std::vector<std::shared_ptr<NodeLinePoint>> segments;
    };
    void Add(std::vector<QNoteLine> lines);
    void Draw(const std::vector<Stroke*>& strokes);
    std::shared_ptr<Ribbon> RibbonFor(uint32_t color, size_t vertices);
    void Hide(Stroke& stroke);
    std::vector<QNoteLine> NotErased() const; // each with its tag

    OrderedMap<int, Stroke> src_note_lines;
    std::map<uint32_t, std::shared_ptr<Ribbon>> open_ribbons; // by colour: take further strokes
    engine::Ref<engine::SceneObject> renderers_parent;
    std::unique_ptr<BVH> bvh_tree = std::make_unique<BVH>();
    uint64_t model_begins = 0;
};
BOOST_DESCRIBE_STRUCT(NoteLines, (engine::Component), ())
