// quorvane-peer: a desktop modeller without modelling. It connects to a headset, streams a model
// and prints what comes back, or does what a script says: one JSON object a line, one line in
// answer.

#include <algorithm>
#include <csignal>
#include <fstream>
#include <iostream>
#include <string>

#include "peers/Script.h"

using namespace peers;

namespace {

constexpr int DEFAULT_PORT = 17352;
constexpr int LARGEST_SIZE = 1000;
constexpr char GROUP[] = "224.0.0.166";

constexpr char HELP[] =
    R"(quorvane-peer [--host 127.0.0.1] [--port 17352] [--find] [--model NAME]
              [--size N] [--cached] [--cloud FOLDER] [--write FILE] [--script FILE|-]

Connects to a headset, streams the model (square), prints each record received and ends with the link.
  --model   square, box, yard, samples, house, town, or a file
  --find    asks the host and the whole local network, and connects to whoever answers first
  --cached  offers payloads by their checksum first
  --cloud   shows the point cloud of that folder in the model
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
       "animation":[variable,minimum,maximum],"attrs":[key,value,…],"locked":true}, in metres and degrees
    {"do":"flush"}
    {"do":"wait","record":{…},"within":5,"save":FILE}
    {"do":"received"}
    {"do":"answer","feedback":…,"refresh":…}
    {"do":"cloud","folder":…|"points":N|"files":{NAME:HEX,…},"hold":…}
       answers "point_cloud_read" from then on; "hold" keeps back what has that in its name
    {"do":"close","how":"end"|"reset"}
    {"do":"quit"}
)";

struct Options {
    std::string host = "127.0.0.1", model = "square", cloud, write, script;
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
            options.port = NumberAfter(name, value(), LAST_PORT);
        else if (name == "--find")
            options.find = true;
        else if (name == "--model")
            options.model = value();
        else if (name == "--size")
            options.size = NumberAfter(name, value(), LARGEST_SIZE);
        else if (name == "--cached")
            options.cached = true;
        else if (name == "--cloud")
            options.cloud = value();
        else if (name == "--write")
            options.write = value();
        else if (name == "--script")
            options.script = value();
        else
            throw std::runtime_error("unknown option " + name + "; --help lists them");
    }
    return options;
}

int RunScript(std::istream& in)
{
    Script script;
    peers::RunScript(
        in, [&](const Json& line) { return script.Do(line); }, [&] { return script.done; });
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
                        found->reply.begin() + static_cast<ptrdiff_t>(std::min(found->reply.size(),
                                                                               FIND_REPLY.size()))))
            throw std::runtime_error("no headset answers");
        options.host = found->host;
    }
    Peer peer;
    peer.answer_feedback = peer.answer_refresh = peer.is_sample = true;
    peer.on_record = [](const Frame& frame) {
        std::cout << frame.record.dump(-1, ' ', false, Json::error_handler_t::replace) << std::endl;
    };
    peer.Connect(options.host, options.port);
    peer.SendModel(model, {}, {options.cached});
    if (!options.cloud.empty()) {
        constexpr int POINTS_AT_ONCE = 1'000'000, WIDTH = 3; // of a dot, in pixels
        peer.ServeCloud(CloudFolder(options.cloud));
        peer.Send(
            {{{"cmd", "point_cloud"}, {"name", options.cloud}, {"v", {POINTS_AT_ONCE, WIDTH}}},
             {}});
    }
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
        if (std::count(argv + 1, argv + argc, std::string("--help")) > 0) {
            std::cout << HELP;
            return 0;
        }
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
        std::cerr << "quorvane-peer: " << failure.what() << "\n";
        return 1;
    }
}
