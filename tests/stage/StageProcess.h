#pragma once
// The real program, driven from outside: one JSON line out, one in.

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "engine/platform/Json.h"

class StageProcess {
public:
    // Waits for the first answer. Its log goes where the test's own goes.
    explicit StageProcess(std::vector<std::string> arguments = {},
                          const char* program = nullptr); // none: QUORVANE_STAGE, or its neighbour
    ~StageProcess();                                      // kills it if it still runs
    StageProcess(const StageProcess&) = delete;

    const engine::JsonValue& Ready() const { return ready; } // the first answer
    int Port() const { return ready.At("port").Int(); }
    int Pid() const { return process; }

    std::string Ask(std::string_view line);      // the answer as it came
    engine::JsonValue Do(std::string_view line); // throws when the answer is an error
    std::string Refused(std::string_view line);  // the error's text; throws when it is none
    int Quit();                                  // the exit status
    void Kill();                                 // as a crash would

private:
    struct Scratch { // for the program's own temporary files, which a killed one leaves behind
        Scratch();
        ~Scratch();
        std::filesystem::path folder;
    };

    std::string ReadLine();
    Scratch scratch;
    int process = -1, to = -1, from = -1;
    std::string unread;
    engine::JsonValue ready;
};

// The object of that name in the answer to "tree", however deep; throws when there is none.
const engine::JsonValue& FindNode(const engine::JsonValue& tree, std::string_view name);
