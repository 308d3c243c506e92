#pragma once
// The pages of the settings that need a cloud, with a scripted one beside the desktop.

#include "peers/Cloud.h"
#include "stage/HandTest.h"

struct ScriptedCloud {
    std::vector<std::string> Arguments(std::vector<std::string> more) const
    {
        for (const std::string& one :
             {"unity_multiedit_server=" + cloud.Address("/multiedit/f1"),
              "warehouse_server=" + Page("/wh/"), std::string("unity_toolbox_fixed=1")}) {
            more.push_back("--set");
            more.push_back(one);
        }
        return more;
    }
    std::string Page(const std::string& path) const
    {
        return "http://127.0.0.1:" + std::to_string(cloud.Port()) + path;
    }
    peers::Cloud cloud;
};

class CloudPageTest : protected ScriptedCloud, public HandTest {
protected:
    explicit CloudPageTest(std::vector<std::string> more = {})
        : HandTest(Arguments(std::move(more)))
    {
    }

    void JoinSession()
    {
        peer.Send({{{"cmd", "load_remote_model"}, {"name", "multiedit:123 456 789"}}, {}});
        peer.Flush();
        const Json loaded{{"do", "wait"},
                          {"record", {{"cmd", "stat"}, {"ev", "model group bytes"}}},
                          {"within", 0}};
        EXPECT_TRUE(FramesUntil([&] { return CloudGets({{"cmd", "multiedit"}}).has_value(); }));
        EXPECT_TRUE(
            FramesUntil([&] { return Works({{"do", "desktop"}, {"line", loaded}}).has_value(); }));
        Frames(100);
    }
    // What the headset has said to the cloud, if it has these fields. Each message comes once.
    std::optional<Json> CloudGets(const Json& fields)
    {
        const auto got = Works({{"do", "wait"}, {"to", 1}, {"text", fields}, {"within", 0}});
        return got ? std::optional<Json>(got->at("text")) : std::nullopt;
    }

    void OpenPage(const std::string& name)
    {
        Take("Settings");
        Frames(10);
        PressWords(name);
    }
    void PressWords(const std::string& words)
    {
        const auto place = FindText(words);
        ASSERT_TRUE(place) << words;
        Press(*place);
    }
    void Press(const Place& place)
    {
        Tip(place);
        Click();
        Frames(10);
    }
    // The object with that name that shows, in the line with these words if there are any.
    std::optional<Place> Find(const std::string& name, const std::string& words = "")
    {
        std::optional<Place> found;
        InTree(R"({"do":"tree","root":"SettingsDialog"})", [&](const engine::JsonValue& line) {
            bool has_words = words.empty();
            for (const auto& child : line.At("children").List())
                has_words |= TextOf(child).value_or("").find(words) != std::string::npos;
            if (has_words && !found)
                Below(line, [&](const engine::JsonValue& object) {
                    if (object.At("name").Text() == name && object.At("shown").Bool())
                        found = PlaceOf(object);
                });
        });
        return found;
    }

private:
    std::optional<Json> Works(const Json& line)
    {
        try {
            return cloud.Do(line);
        } catch (const std::runtime_error&) {
            return std::nullopt;
        }
    }
};
