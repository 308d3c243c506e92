// quorvane-peer: a desktop modeller without modelling. It connects to a headset, streams a model
// and prints what comes back, or does what a script says: one JSON object a line, one line in
// answer.

#include <csignal>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <string>

#include "peers/Peer.h"

using namespace peers;

namespace {

constexpr int DEFAULT_PORT = 17352;
constexpr char GROUP[] = "224.0.0.166";

constexpr char HELP[] =
    R"(quorvane-peer [--host 127.0.0.1] [--port 17352] [--find] [--model NAME]
              [--size N] [--cached] [--write FILE] [--script FILE|-]

Connects to a headset, streams the model (square), prints each record received and ends with the link.
  --model   square, box, yard, samples, town, or a file
  --find    asks the host and the whole local network, and connects to whoever answers first
  --cached  offers payloads by their checksum first
  --write   stores the stream in a file instead; --model FILE streams such a file
  --script  one JSON object a line, each answered by one line:
    {"do":"connect","host":"127.0.0.1","port":17352}
    {"do":"find","to":"ADDRESS:PORT","bytes":HEX,"within":1}
    {"do":"send","record":{…},"raw":{"hex":…}|{"file":…}|{"doubles":[…]},"cached":…,"piece":…,"stop_after":…}
    {"do":"bytes","hex":…,"times":1}
    {"do":"model","name":…,"size":…,"cached":…,"update":…,"until":CMD,"piece":…}
       without "name": goes on with the last one. "box" also takes "height" and "edges", a list of
       [x,y,z,x,y,z], "groups", a list of [x,y,z,size], and "texts", a list of {"at":[x,y,z],
       "text_at":[x,y,z],"text":…,"leader":"plain"|"dot"|"arrow","sound":true}, all in metres with
       Y up, and "extension", the desktop's version (280000). "blocks" takes "blocks", a list of
       {"at":[x,y,z],"size":1,"inside":number of an earlier block, from 0,
       "animation":[variable,minimum,maximum],"attrs":[key,value,…]}, in metres and degrees
    {"do":"flush"}
    {"do":"wait","record":{…},"within":5,"save":FILE}
    {"do":"received"}
    {"do":"answer","feedback":…,"refresh":…}
    {"do":"close","how":"end"|"reset"}
    {"do":"quit"}
)";

struct Options {
    std::string host = "127.0.0.1", model = "square", write, script;
    int port = DEFAULT_PORT, size = 1;
    bool find = false, cached = false;
};

Options ReadOptions(int argc, char** argv)
{
    Options options;
    for (int i = 1; i < argc; i++) {
        const std::string name = argv[i];
        auto value = [&]() -> std::string {
            if (++i == argc)
                throw std::runtime_error(name + " needs a value");
            return argv[i];
        };
        if (name == "--host")
            options.host = value();
        else if (name == "--port")
            options.port = std::stoi(value());
        else if (name == "--find")
            options.find = true;
        else if (name == "--model")
            options.model = value();
        else if (name == "--size")
            options.size = std::stoi(value());
        else if (name == "--cached")
            options.cached = true;
        else if (name == "--write")
            options.write = value();
        else if (name == "--script")
            options.script = value();
        else
            throw std::runtime_error("unknown option " + name);
    }
    return options;
}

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
        blocks.push_back(block);
    }
    return blocks;
}

class Script {
public:
    Json Do(const Json& line)
    {
        const std::string what = line.at("do");
        if (what == "connect") {
            peer.Connect(line.value("host", "127.0.0.1"), line.value("port", DEFAULT_PORT));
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

    bool done = false;

private:
    static SendLook LookOf(const Json& line)
    {
        SendLook look{line.value("cached", false), line.value("piece", size_t{0}), {}};
        if (line.contains("stop_after"))
            look.stop_after = line["stop_after"].get<size_t>();
        return look;
    }

    static Bytes RawOf(const Json& line)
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

    Json StreamModel(const Json& line)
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

    Peer peer;
    Json counters = Json::object();
};

int RunScript(std::istream& in)
{
    Script script;
    std::string line;
    while (!script.done && std::getline(in, line)) {
        if (line.empty())
            continue;
        Json answer;
        try {
            answer = script.Do(Json::parse(line));
        } catch (const std::exception& failure) {
            answer = {{"error", failure.what()}};
        }
        std::cout << answer.dump(-1, ' ', false, Json::error_handler_t::replace) << std::endl;
    }
    return 0;
}

int StreamUntilTheEnd(Options options, const Model& model)
{
    if (options.find) {
        const auto found = Find({options.host + ":" + std::to_string(options.port),
                                 std::string(GROUP) + ":" + std::to_string(options.port + 2)},
                                FIND_REQUEST, 5);
        if (!found ||
            !std::equal(FIND_REPLY.begin(), FIND_REPLY.end(), found->reply.begin(),
                        found->reply.begin() + static_cast<std::ptrdiff_t>(std::min(
                                                   found->reply.size(), FIND_REPLY.size()))))
            throw std::runtime_error("no headset answers");
        options.host = found->host;
    }
    Peer peer;
    peer.answer_feedback = peer.answer_refresh = true;
    peer.on_record = [](const Frame& frame) {
        std::cout << frame.record.dump(-1, ' ', false, Json::error_handler_t::replace) << std::endl;
    };
    peer.Connect(options.host, options.port);
    peer.SendModel(model, {}, {options.cached});
    while (peer.Connected()) {
        peer.Wait({{"cmd", "never"}}, 1);
        peer.Received(); // they were printed
    }
    return 0;
}

} // namespace

int main(int argc, char** argv)
{
    std::signal(SIGPIPE, SIG_IGN);
    try {
        const Options options = ReadOptions(argc, argv);
        if (options.script == "-")
            return RunScript(std::cin);
        if (!options.script.empty()) {
            std::ifstream file(options.script);
            if (!file)
                throw std::runtime_error("can't read " + options.script);
            return RunScript(file);
        }
        const Model model = MakeModel(options.model, options.size);
        if (!options.write.empty()) {
            WriteFrames(options.write, model.frames);
            return 0;
        }
        return StreamUntilTheEnd(options, model);
    } catch (const std::exception& failure) {
        std::cerr << failure.what() << "\n" << HELP;
        return 1;
    }
}
