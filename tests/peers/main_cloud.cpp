// quorvane-cloud: what headsets need to meet, without a cloud.

#include <csignal>
#include <fstream>
#include <iostream>
#include <string>

#include "peers/Cloud.h"

using namespace peers;

namespace {

constexpr char HELP[] =
    R"(quorvane-cloud [--port N] [--model square|box|yard|town|FILE] [--script FILE|-]

Prints its ports, and serves until its input ends:
  /multiedit/f1     sessions, joined by any code but 000 000 000; the model comes from a desktop
  /cloudmodel/      the same model, to be viewed
  /cloudsession/d1  the relay, under the code 654321
  /v2               voices, also by UDP
  --script  one JSON object a line, each answered by one line. Clients are numbered as they come.
    {"do":"wait","to":1,"text":{fields}|"path":BEGINNING,"within":5}   "to" may be missing
    {"do":"text","to":1,"text":{…}|"…"}       {"do":"binary","to":1,"hex":…}
    {"do":"desktop","to":1,"line":{…}}        a line for quorvane-peer; without "to" for all of them
    {"do":"cut","to":1}   drops its socket    {"do":"hold","to":1}   lets that socket fall silent
    {"do":"forget","to":1}  refuses its next attempt to go on
    {"do":"lose","percent":5}                 of the voices' datagrams
    {"do":"page","path":BEGINNING,"status":200,"body":…|"hex":…,"hold":false}
        what plain requests for such paths get; from 400 on it refuses channels there as well.
        With "hold" they wait until the next page for them
    {"do":"requests"}     those that came, how many are open, and the most at once
)";

} // namespace

int main(int argc, char** argv)
{
    std::signal(SIGPIPE, SIG_IGN);
    try {
        Cloud::Options options;
        std::string script = "-";
        for (int i = 1; i < argc; i++) {
            const std::string name = argv[i];
            if (name == "--help") {
                std::cout << HELP;
                return 0;
            }
            if (i + 1 == argc)
                throw std::runtime_error(
                    name + " needs a value, or isn't known; --help lists the options");
            const std::string value = argv[++i];
            if (name == "--port")
                options.port = NumberAfter(name, value, LAST_PORT);
            else if (name == "--model")
                options.model = value;
            else if (name == "--script")
                script = value;
            else
                throw std::runtime_error("unknown option " + name + "; --help lists them");
        }
        Cloud cloud(options);
        std::cout << Json{{"port", cloud.Port()}, {"udp", cloud.UdpPort()}}.dump() << std::endl;
        std::ifstream file;
        if (script != "-") {
            file.open(script);
            if (!file)
                throw std::runtime_error("can't read " + script);
        }
        auto run = [&](const Json& line) { return cloud.Do(line); };
        RunScript(script == "-" ? std::cin : file, run, [] { return false; });
        return 0;
    } catch (const std::exception& failure) {
        std::cerr << "quorvane-cloud: " << failure.what() << "\n";
        return 1;
    }
}
