#include "peers/Script.h"

#include <charconv>
#include <filesystem>
#include <iostream>
#include <map>

namespace peers {

namespace {

Json ToLine(const Frame& frame)
{
    return {{"record", frame.record}, {"raw", ToHex(frame.raw)}};
}

Point PointOf(const Json& y_up, size_t from = 0)
{
    return {y_up.at(from), y_up.at(from + 2), y_up.at(from + 1)};
}

BoxLook BoxOf(const Json& line)
{
    static const std::map<std::string, Entities::Leader> LEADERS{
        {"", Entities::Leader::None},
        {"plain", Entities::Leader::Plain},
        {"dot", Entities::Leader::Dot},
        {"arrow", Entities::Leader::Arrow}};
    BoxLook box;
    box.height = line.value("height", box.height);
    box.extension = line.value("extension", box.extension);
    for (const Json& edge : line.value("edges", Json::array()))
        box.edges.push_back({PointOf(edge), PointOf(edge, 3)});
    for (const Json& group : line.value("groups", Json::array()))
        box.groups.push_back({PointOf(group), group.at(3)});
    for (const Json& text : line.value("texts", Json::array())) {
        const std::string words = text.at("text");
        box.texts.push_back({PointOf(text.at("at")), PointOf(text.at("text_at")),
                             std::filesystem::path(words).u32string(),
                             LEADERS.at(text.value("leader", "")), text.value("sound", false)});
    }
    return box;
}

std::vector<Block> BlocksOf(const Json& line)
{
    std::vector<Block> blocks;
    for (const Json& one : line.value("blocks", Json::array())) {
        Block block{.at = PointOf(one.at("at")), .size = one.value("size", 1.0)};
        if (one.contains("inside"))
            block.inside = one["inside"].get<int>();
        if (one.contains("animation"))
            block.animation =
                Animation{one["animation"].at(0), one["animation"].at(1), one["animation"].at(2)};
        block.attrs = one.value("attrs", block.attrs);
        block.locked = one.value("locked", false);
        blocks.push_back(block);
    }
    return blocks;
}

SendLook LookOf(const Json& line)
{
    SendLook look{line.value("cached", false), line.value("piece", size_t{0}), {}};
    if (line.contains("stop_after"))
        look.stop_after = line["stop_after"].get<size_t>();
    return look;
}

CloudFiles CloudOf(const Json& line)
{
    if (line.contains("folder"))
        return CloudFolder(line["folder"]);
    if (line.contains("points"))
        return Served(MakeCloud(line["points"]));
    StoredCloud files;
    for (const auto& [name, hex] : line.at("files").items())
        files[name] = FromHex(hex);
    return Served(std::move(files));
}

Bytes RawOf(const Json& line)
{
    if (!line.contains("raw"))
        return {};
    const Json& raw = line["raw"];
    if (raw.contains("hex"))
        return FromHex(raw["hex"]);
    if (raw.contains("file"))
        return ReadFile(raw["file"]);
    const auto doubles = raw.at("doubles").get<std::vector<double>>();
    const auto* bytes = reinterpret_cast<const uint8_t*>(doubles.data());
    return Bytes(bytes, bytes + doubles.size() * 8);
}

} // namespace

Json Script::Do(const Json& line)
{
    const std::string what = line.at("do");
    if (what == "connect") {
        peer.Connect(line.value("host", "127.0.0.1"), line.value("port", 17352));
    } else if (what == "find") {
        const Bytes bytes = line.contains("bytes") ? FromHex(line["bytes"]) : FIND_REQUEST;
        const auto found = Find({line.at("to")}, bytes, line.value("within", 1.0));
        if (!found)
            return {{"reply", nullptr}, {"from", nullptr}};
        return {{"reply", ToHex(found->reply)},
                {"from", found->host + ":" + std::to_string(found->port)}};
    } else if (what == "send") {
        peer.Send({line.at("record"), RawOf(line)}, LookOf(line));
    } else if (what == "bytes") {
        const Bytes once = FromHex(line.at("hex"));
        Bytes all;
        for (int64_t i = line.value("times", int64_t{1}); i > 0; i--)
            all.insert(all.end(), once.begin(), once.end());
        peer.SendBytes(all);
    } else if (what == "model") {
        return StreamModel(line);
    } else if (what == "flush") {
        peer.Flush();
    } else if (what == "wait") {
        const auto frame = peer.Wait(line.at("record"), line.value("within", 5.0));
        if (!frame)
            throw std::runtime_error("no such record came");
        if (line.contains("save"))
            WriteFile(line["save"], frame->raw);
        return ToLine(*frame);
    } else if (what == "received") {
        Json records = Json::array();
        for (const Frame& frame : peer.Received())
            records.push_back(ToLine(frame));
        return {{"records", records}};
    } else if (what == "answer") {
        if (line.contains("feedback"))
            peer.answer_feedback = line["feedback"].get<bool>();
        if (line.contains("refresh"))
            peer.answer_refresh = line["refresh"].get<bool>();
    } else if (what == "cloud") {
        peer.ServeCloud(CloudOf(line), line.value("hold", ""));
    } else if (what == "close") {
        const std::string how = line.value("how", "end");
        if (how != "end" && how != "reset")
            throw std::runtime_error("close: how is \"end\" or \"reset\"");
        peer.Close(how == "reset");
    } else if (what == "quit") {
        done = true;
    } else {
        throw std::runtime_error("unknown command " + what);
    }
    return {{"ok", true}};
}

Json Script::StreamModel(const Json& line)
{
    const std::string until = line.value("until", "");
    if (!line.contains("name")) {
        peer.Continue(until, LookOf(line));
        return counters;
    }
    const std::string name = line["name"];
    Model model;
    if (name == "box") {
        model = MakeBox(BoxOf(line));
    } else if (name == "blocks") {
        model = MakeBlocks(BlocksOf(line));
    } else {
        model = MakeModel(name, line.value("size", 1));
    }
    counters = model.counters;
    peer.SendModel(model, until, LookOf(line), line.value("update", false));
    return counters;
}

void RunScript(std::istream& in, const std::function<Json(const Json&)>& run,
               const std::function<bool()>& done)
{
    std::string line;
    while (!done() && std::getline(in, line)) {
        if (line.empty())
            continue;
        Json answer;
        try {
            answer = run(Json::parse(line));
        } catch (const std::exception& failure) {
            answer = {{"error", failure.what()}};
        }
        std::cout << answer.dump(-1, ' ', false, Json::error_handler_t::replace) << std::endl;
    }
}

int NumberAfter(const std::string& option, const std::string& value, int most)
{
    int number = 0;
    const char* end = value.data() + value.size();
    const auto read = std::from_chars(value.data(), end, number);
    if (read.ec != std::errc() || read.ptr != end || number < 0 || number > most)
        throw std::runtime_error(option + " is \"" + value + "\", not a number up to " +
                                 std::to_string(most));
    return number;
}

} // namespace peers
