#pragma once
// How faces, edges and texts were drawn, for those that stand in another frame now. Moving there
// and back by a matrix would shift them by a rounding error each time a group is opened and closed,
// and what an undo brings back would no longer meet its neighbours. So each one moves from where it
// was drawn, and comes back to exactly that.
//
// Belongs to a definition. Geometry thread, under the write lock.

#include <memory>
#include <unordered_map>
#include <vector>

#include "geometry/FaceEdgeDefinition.h"
#include "geometry/NativeFrame.h"

class TextDefinition;

class DrawnPlaces {
public:
    void Move(const std::shared_ptr<FaceEdgeDefinition>& fedef, const NativeFrame& from,
              const NativeFrame& to);
    void Move(const std::shared_ptr<TextDefinition>& tdef, const NativeFrame& from,
              const NativeFrame& to);

    // The member as it would stand in that frame. A new object, or the one kept here.
    std::shared_ptr<FaceEdgeDefinition> In(const std::shared_ptr<FaceEdgeDefinition>& fedef,
                                           const NativeFrame& from, const NativeFrame& to) const;
    std::shared_ptr<TextDefinition> In(const std::shared_ptr<TextDefinition>& tdef,
                                       const NativeFrame& from, const NativeFrame& to) const;

    // `copy` has been copied from `original`, which may stand in another definition.
    void TakeOver(const DrawnPlaces& others, const FaceEdgeDefinition& original,
                  const std::shared_ptr<FaceEdgeDefinition>& copy);

    void ForgetFreed(); // members that nobody holds any more, not even a step that can be undone

private:
    template <class Member>
    struct Drawn {
        std::weak_ptr<Member> member;     // an address may be used again
        std::shared_ptr<Member> as_drawn; // a copy that stays there
        NativeFrame frame;                // in which it was drawn
    };
    template <class Member>
    using Table = std::unordered_map<const Member*, Drawn<Member>>;
    template <class Member>
    static const Drawn<Member>* Find(const Table<Member>& table, const Member& member);
    template <class Member>
    static void MoveMember(Table<Member>& table, const std::shared_ptr<Member>& member,
                           const NativeFrame& from, const NativeFrame& to);
    template <class Member>
    static std::shared_ptr<Member> MemberIn(const Table<Member>& table,
                                            const std::shared_ptr<Member>& member,
                                            const NativeFrame& from, const NativeFrame& to);

    struct Tables {
        Table<FaceEdgeDefinition> fedefs;
        Table<TextDefinition> texts;
    };
    Tables& ToChange();
    const Tables& Known() const;
    std::unique_ptr<Tables> tables; // none: everything stands where it was drawn
};
