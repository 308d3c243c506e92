// overlays: the numbers by which other people's tools name their templates here.

#include "app/stage/Command.h"
#include "cloud/SerializeVRTools.h"

static const bool OVERLAYS =
    AddCommand("overlays", [](Arguments& arguments, engine::JsonWriter& answer) {
        const int from = arguments.Whole("from", 0, 999'999).value_or(1024);
        const int to = arguments.Whole("to", from, 999'999).value_or(from);
        arguments.Finish();
        answer.Key("known");
        answer.Begin('[');
        for (int id = from; id <= to; ++id)
            if (SerializeVRTools::TryGetPrefabOverlay(id))
                answer.Whole(int64_t(id));
        answer.End(']');
    });
