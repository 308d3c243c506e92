#pragma once
// Places in the order of drawing that others rely on. Materials and shader files name them:
//
//     m.queue = Queue::TINTS;
//     queue TINTS
//
// What has its place among its own kind only takes a number in between.

#include <boost/describe.hpp>

namespace engine {

struct Queue {
    enum Place {
        LINES = 2490, // of tools, and the model's axes: the last of all that is solid
        SELECTED_FACES = 2980,
        PLAY_AREA = 2990,
        TINTS = 2999,       // on the model's faces: sorted among the labels, they would cover some
        SEE_THROUGH = 3000, // labels, dialogs, glass
        SILHOUETTES = 3050
    };
    BOOST_DESCRIBE_NESTED_ENUM(Place, LINES, SELECTED_FACES, PLAY_AREA, TINTS, SEE_THROUGH,
                               SILHOUETTES)
};

} // namespace engine
