#include "stage/StageProcess.h"

#include <csignal>
#include <cstdlib>
#include <stdexcept>

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

using engine::JsonValue;

// Another one than the one built beside it: from a build with a checker, or an older one.
static const char* ProgramToTest()
{
    const char* chosen = std::getenv("QUORVANE_STAGE");
    return chosen ? chosen : STAGE_PROGRAM;
}

StageProcess::Scratch::Scratch()
{
    std::string form = (std::filesystem::temp_directory_path() / "quorvane-test-XXXXXX").string();
    if (!mkdtemp(form.data()))
        throw std::runtime_error("no temporary folder");
    folder = form;
}
StageProcess::Scratch::~Scratch()
{
    std::error_code ignored; // nothing more can be done about it
    std::filesystem::remove_all(folder, ignored);
}

StageProcess::StageProcess(std::vector<std::string> arguments, const char* program)
{
    int in[2], out[2];
    if (pipe2(in, O_CLOEXEC) != 0 || pipe2(out, O_CLOEXEC) != 0)
        throw std::runtime_error("no pipes");
    std::vector<char*> values{const_cast<char*>(program ? program : ProgramToTest())};
    for (auto& argument : arguments)
        values.push_back(argument.data());
    values.push_back(nullptr);
    std::string temporary = "TMPDIR=" + scratch.folder.string();
    std::vector<char*> environment{temporary.data()}; // the first of a name counts
    for (char** one = environ; *one; ++one)
        environment.push_back(*one);
    environment.push_back(nullptr);
    std::signal(SIGPIPE, SIG_IGN); // a program that has ended shows when its answer is read
    process = fork();
    if (process == 0) {
        dup2(in[0], STDIN_FILENO);
        dup2(out[1], STDOUT_FILENO);
        execve(values[0], values.data(), environment.data());
        _exit(127);
    }
    close(in[0]);
    close(out[1]);
    to = in[1];
    from = out[0];
    ready = engine::ParseJson(ReadLine());
}
StageProcess::~StageProcess()
{
    Kill();
    close(to);
    close(from);
}
std::string StageProcess::ReadLine()
{
    size_t end;
    while ((end = unread.find('\n')) == unread.npos) {
        char bytes[65536];
        ssize_t count = read(from, bytes, sizeof(bytes));
        if (count <= 0)
            throw std::runtime_error("the program ended without an answer");
        unread.append(bytes, size_t(count));
    }
    std::string line = unread.substr(0, end);
    unread.erase(0, end + 1);
    return line;
}
std::string StageProcess::Ask(std::string_view line)
{
    std::string sent(line);
    sent += '\n';
    for (size_t done = 0; done < sent.size();) {
        ssize_t count = write(to, sent.data() + done, sent.size() - done);
        if (count < 0)
            throw std::runtime_error("the program has ended");
        done += size_t(count);
    }
    return ReadLine();
}
JsonValue StageProcess::Do(std::string_view line)
{
    auto answer = engine::ParseJson(Ask(line));
    if (auto error = answer.Find("error"))
        throw std::runtime_error(error->Text() + ", in answer to " + std::string(line));
    return answer;
}
std::string StageProcess::Refused(std::string_view line)
{
    auto answer = engine::ParseJson(Ask(line));
    if (auto error = answer.Find("error"))
        return error->Text();
    throw std::runtime_error("no error in answer to " + std::string(line));
}
int StageProcess::Quit()
{
    Do(R"({"do":"quit"})");
    int status = 0;
    waitpid(std::exchange(process, -1), &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}
void StageProcess::Kill()
{
    if (process <= 0)
        return;
    kill(process, SIGKILL);
    waitpid(std::exchange(process, -1), nullptr, 0);
}

const JsonValue& FindNode(const JsonValue& tree, std::string_view name)
{
    std::vector<const JsonValue*> open{&tree.At("tree")};
    while (!open.empty()) {
        const JsonValue* list = open.back();
        open.pop_back();
        for (auto& node : list->List()) {
            if (node.At("name").Text() == name)
                return node;
            open.push_back(&node.At("children"));
        }
    }
    throw std::runtime_error("there is no object \"" + std::string(name) + "\"");
}
