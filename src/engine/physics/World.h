#pragma once
// All running colliders in one tree of boxes, brought up to date before every question.

#include <map>
#include <unordered_map>

#include <BulletCollision/BroadphaseCollision/btDbvt.h>

#include "engine/physics/Solid.h"

namespace engine::inner {

struct StillObject; // what bodies bump into, see Bodies.cpp

struct Member {
    explicit Member(Collider& collider);
    ~Member();
    Member(const Member&) = delete;
    void Update(); // makes the solid and its box anew
    static Solid SolidOf(const Collider& collider);
    static Member* Of(Collider& collider) { return collider.member.get(); }
    void Ride(Ref<RigidBody> on);

    Collider& collider;
    Solid solid;
    btDbvtNode* leaf = nullptr;
    uint64_t version = 0;           // of the transform that the solid was made from
    uint64_t changes = 0;           // how often the solid was made
    uint64_t shape_changes = 0;     // how often a field of the collider was assigned
    size_t place = 0;               // in the world's list
    std::optional<size_t> waits_at; // in the list of those to update
    Ref<RigidBody> body;            // that carries it
    std::unique_ptr<StillObject> still;
};

class World {
public:
    void Add(Member& member);
    void Remove(Member& member);
    void Note(Member& member);           // its shape has changed
    void NoteBelow(SceneObject& object); // another body may carry what is there
    void Place(Member& member, Point low, Point high, bool somewhere);
    void Update(); // afterwards every solid is where its object is

    // Those whose box meets this one. The layer is asked for now, since it may change at any time.
    template <class F>
    void Each(Point low, Point high, uint32_t mask, F&& see);
    // Those whose box a ray meets, widened by the reach of what travels along it.
    template <class F>
    void EachAlong(Point from, Point to, Point reach, uint32_t mask, F&& see);

    std::map<uint64_t, Ref<RigidBody>> bodies; // by object, so that runs are alike

    void NoteMoved();

private:
    std::vector<Member*> members;
    std::vector<Member*> waiting; // none: has left
    std::unordered_multimap<uint64_t, Member*> by_object;
    btDbvt tree;
};
World& TheWorld();
void ForgetStill(Member& member);

template <class F>
void World::Each(Point low, Point high, uint32_t mask, F&& see)
{
    struct Visitor : btDbvt::ICollide {
        explicit Visitor(std::vector<Member*>& found) : found(found) {}
        void Process(const btDbvtNode* leaf) override
        {
            found.push_back(static_cast<Member*>(leaf->data));
        }
        std::vector<Member*>& found;
    };
    std::vector<Member*> found;
    Visitor visitor(found);
    tree.collideTV(tree.m_root, btDbvtVolume::FromMM(ToBullet(low), ToBullet(high)), visitor);
    for (auto* member : found)
        if (mask >> member->collider.object->layer & 1)
            see(*member);
}

template <class F>
void World::EachAlong(Point from, Point to, Point reach, uint32_t mask, F&& see)
{
    // The tree's own search by rays takes no width, so the boxes on the way are walked here.
    Point way = to - from;
    std::vector<const btDbvtNode*> open;
    if (tree.m_root)
        open.push_back(tree.m_root);
    while (!open.empty()) {
        auto node = open.back();
        open.pop_back();
        double enter = 0, leave = 1;
        for (int i = 0; i < 3; ++i) {
            double low = node->volume.Mins()[i] - reach[i] - from[i];
            double high = node->volume.Maxs()[i] + reach[i] - from[i];
            if (way[i] == 0) {
                if (low > 0 || high < 0)
                    leave = -1;
                continue;
            }
            enter = std::max(enter, std::min(low / way[i], high / way[i]));
            leave = std::min(leave, std::max(low / way[i], high / way[i]));
        }
        if (enter > leave)
            continue;
        if (node->isinternal()) {
            open.push_back(node->childs[0]);
            open.push_back(node->childs[1]);
            continue;
        }
        auto* member = static_cast<Member*>(node->data);
        if (mask >> member->collider.object->layer & 1)
            see(*member);
    }
}

} // namespace engine::inner
