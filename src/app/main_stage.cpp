// quorvane-stage: the program without display and without real time. Tests drive it, one JSON
// object a line on standard input, one line in answer on standard output.

#include <cstdio>
#include <iostream>

#include <unistd.h>

#include "app/Start.h"
#include "app/stage/Command.h"
#include "engine/gpu/Camera.h"
#include "engine/platform/Json.h"

using namespace engine;

namespace {

class Answers { // the real standard output; whatever else writes there goes to standard error
public:
    Answers() : out(fdopen(dup(STDOUT_FILENO), "w")) { dup2(STDERR_FILENO, STDOUT_FILENO); }
    void Write(const std::string& line)
    {
        std::fwrite(line.data(), 1, line.size(), out);
        std::fputc('\n', out);
        std::fflush(out);
    }

private:
    std::FILE* out;
};

class FreshFolders { // in place of those that weren't named; gone at the end
public:
    explicit FreshFolders(StartOptions& options)
    {
        if (options.data && options.documents)
            return;
        std::string form =
            (std::filesystem::temp_directory_path() / "quorvane-stage-XXXXXX").string();
        if (!mkdtemp(form.data()))
            throw std::runtime_error("can't make a folder in " +
                                     std::filesystem::temp_directory_path().string());
        folder = form;
        if (!options.data)
            options.data = folder / "data";
        if (!options.documents)
            options.documents = folder / "documents";
    }
    ~FreshFolders()
    {
        std::error_code ignored; // nothing more can be done about it
        if (!folder.empty())
            std::filesystem::remove_all(folder, ignored);
    }
    FreshFolders(const FreshFolders&) = delete;

private:
    Path folder;
};

void Serve(Answers& answers, const std::vector<std::string>& arguments)
{
    StartOptions options = ReadArguments(arguments);
    options.settings.insert(options.settings.begin(), {"xr", "scripted"}); // later ones count
    FreshFolders folders(options);
    Display::seen = false; // pictures are drawn when asked for
    Program program(options);

    JsonWriter ready;
    ready.Begin('{');
    ready.Key("ready");
    ready.Bool(true);
    ready.Key("port");
    ready.Whole(int64_t(program.Port()));
    ready.Key("cache");
    ready.Text(CacheFolder().string());
    ready.End('}');
    answers.Write(ready.Take());

    std::string line;
    while (!TheStage().over && std::getline(std::cin, line))
        answers.Write(Answer(line));
}

} // namespace

int main(int count, char** values)
{
    Answers answers;
    try {
        Serve(answers, {values + 1, values + count});
        return 0;
    } catch (const std::exception& error) {
        JsonWriter answer;
        answer.Begin('{');
        answer.Key("error");
        answer.Text(error.what());
        answer.End('}');
        answers.Write(answer.Take());
        return 1;
    }
}
