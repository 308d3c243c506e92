// preference: reads, sets and removes what the program remembers between runs.

#include "app/stage/Command.h"
#include "engine/platform/Preferences.h"

using namespace engine;

static const bool PREFERENCE =
    AddCommand("preference", [](Arguments& arguments, JsonWriter& answer) {
        auto key = arguments.NeededText("key");
        auto value = arguments.Find("value");
        bool removes = value && value->IsNull();
        auto text = removes ? std::nullopt : arguments.Text("value");
        arguments.Finish();
        if (removes)
            Preferences::Remove(key);
        else if (text)
            Preferences::Set(key, *text);
        answer.Key("value");
        if (auto stored = Preferences::Get(key))
            answer.Text(*stored);
        else
            answer.Null();
    });
