#pragma once
// The names that formulas of one component may use: its own attributes, and those of components
// inside, around and beside it. A name becomes a live read of its cell, never a run of that cell's
// formula. Main thread.

#include <unordered_map>

#include "dyncomp/Cell.h"
#include "dyncomp/Parser.h"

// The components of one click, made when a formula may ask for them. When they go, nothing can be
// looked up by name any more; compiled formulas keep the cells that they use.
class DynComponents {
public:
    using Group = std::shared_ptr<GroupGeometry>;
    using Component = std::shared_ptr<DynComponent>;

    // The components directly inside of a group. They share this list, in which they are
    // neighbours.
    class Children {
    public:
        void Add(const Component& component); // of two with one name the first counts
        Component Find(const std::u16string& lower_case) const; // or none
        size_t LongestAtEndOf(std::u16string_view lower_case) const;

    private:
        std::unordered_map<std::u16string, Component> by_name;
        std::vector<size_t> lengths; // of the names, each once, the longest first
    };

    DynComponents() = default;
    DynComponents(const DynComponents&) = delete;
    ~DynComponents();
    const Component& Of(const Group& ggeom);
    const Children& ChildrenOf(const Group& ggeom);
    Component GlobalParentOf(const Group& ggeom); // the outermost one with attributes; or none

private:
    std::unordered_map<Group, Component> dyn_comps;
    std::unordered_map<Group, Children> children;
    Children none;
};

class CompilationContext : public Parser::IResolver, private Parser::ComponentNames {
public:
    using Text = Parser::Text;

    // What compiling an "onclick" formula records.
    struct Animation {
        std::shared_ptr<Cell> cell;
        double speed = 0, ease_in = 0, ease_out = 0; // seconds, percent
        std::vector<double> sequence;
        bool force_inches = false; // the component was named: positions are in inches
        int index = 0;             // of the call; those without a target count, too
        int initial_state = 0;     // in which the desktop has saved it
    };
    struct Animations {
        std::vector<Animation> animations;
        int anim_count = 0;
        std::vector<ComputedString> alerts;
    };

    CompilationContext(DynComponents& components, const DynComponents::Group& ggeom);

    Parser::NodeRef Parse(const Text& source, Parser::Context context) const;
    // Without somewhere to record, what moves or alerts does nothing.
    ValueBuilder Compile(const Parser::Node& node, Animations* animations = nullptr);
    std::shared_ptr<Cell> TryResolveCell(const Text& component, const Text& name) const; // or none
    std::vector<std::shared_ptr<Cell>> Dependencies(const Parser::Node& node) const;

    // ── IResolver ──
    ValueBuilder Resolve(const Parser::Context& context, const Text& component,
                         const Text& name) override;
    const Parser::ComponentNames& Names() const override { return *this; }
    void Animate(Move move) override;
    void Alert(ComputedString lazy_message) override;
    Global FindGlobalAttribute(const Parser::Context& context, const Text& name) override;

private:
    size_t LongestAtEndOf(Parser::TextView lower_case) const override;
    DynComponents::Component FindComponent(const Text& name) const;

    DynComponents::Component central_component, parent, global_parent; // the last two may be none
    Text own_name, parent_name;                                        // lower case
    const DynComponents::Children *inside, *beside = nullptr;
    Animations* recorded = nullptr;
};
