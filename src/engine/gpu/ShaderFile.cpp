/*
 * Turns the text of a shader file into a ShaderStore, line by line. The head comes first, then
 * passes with their state and their sections of source; a section runs until the next section or
 * pass begins. Parse hands each line to the method for its place in that order, and `section`
 * tells whether source is being collected. Errors are thrown with the line number, and ParseShader
 * logs them and returns null. Files taken in by a source come from ReadContent, which looks for
 * the content folder once.
 */
#include <fstream>
#include <iterator>
#include <sstream>

#include "engine/frame/Log.h"
#include "engine/gpu/Program.h"
#include "engine/gpu/Queue.h"
#include "engine/platform/Preferences.h"

namespace engine {

namespace {

// The source tree's folder when the program lies in a build folder below it, else the installed
// one.
std::filesystem::path FindFolder()
{
    if (std::string set = Settings::Get("content"); !set.empty())
        return set;
    const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe");
    // Climbs folder by folder: a program /opt/app/bin/run looks in /opt/app/bin, then in /opt/app,
    // /opt and the root.
    for (auto at = program.parent_path();; at = at.parent_path()) {
        for (const char* inside : {"content", "share/quorvane"})
            if (std::filesystem::is_directory(at / inside / "shaders"))
                return at / inside;
        // The root is its own parent, so the loop would not end without this test. The fallback is
        // relative to the working directory.
        if (at == at.root_path())
            return "content";
    }
}

std::vector<std::string> Words(const std::string& line)
{
    std::istringstream in(line);
    return {std::istream_iterator<std::string>(in), {}};
}

class Parser {
public:
    Parser(ShaderStore& shader, const std::string& text) : shader(shader), in(text) {}

    void Parse()
    {
        std::string line;
        while (std::getline(in, line)) {
            number++;
            const std::vector<std::string> words = Words(line);
            const std::string first = words.empty() ? "" : words[0];
            // Asked before `section`, since a pass has to end the source above it. Any source line
            // of just two words that starts with "pass" or "kernel" therefore begins a pass, too.
            if ((first == "pass" || first == "kernel") && words.size() == 2)
                StartPass(words[1]);
            else if (first == "--common" || first == "--vertex" || first == "--fragment" ||
                     first == "--compute")
                StartSection(first);
            else if (section)
                AddSource(line);
            else if (first.empty() || first.starts_with("//"))
                continue;
            else if (shader.passes.empty())
                Head(words);
            else
                State(words);
        }
        if (shader.passes.empty())
            Refuse("no pass");
    }

private:
    [[noreturn]] void Refuse(const std::string& why)
    {
        throw std::runtime_error("line " + std::to_string(number) + ": " + why);
    }

    const std::string& At(const std::vector<std::string>& words, size_t i)
    {
        if (i >= words.size())
            Refuse("\"" + words[0] + "\" lacks a value");
        return words[i];
    }

    float Number(const std::string& word)
    {
        float value = 0;
        std::istringstream text(word);
        // Keeps the decimal point a point, whatever the global locale is.
        text.imbue(std::locale::classic());
        if (!(text >> value))
            Refuse("\"" + word + "\" is no number");
        return value;
    }

    static std::string Line(int number, size_t file) // what errors count from
    {
        return "#line " + std::to_string(number) + " " + std::to_string(file) + "\n";
    }

    void StartPass(const std::string& name)
    {
        ShaderPass pass;
        // State and defines are not taken over but start from their defaults. The copied sources
        // keep their #line marks, so errors still name the lines where they were written.
        if (!shader.passes.empty()) { // sources left out are those of the pass before
            const ShaderPass& last = shader.passes.back();
            pass.vertex = last.vertex;
            pass.fragment = last.fragment;
            pass.compute = last.compute;
        }
        pass.name = name;
        pass.defines = {"PASS_" + name + " 1"};
        shader.passes.push_back(std::move(pass));
        // push_back may move the passes, and a pointer into the old ones would dangle. Null also
        // lets the next lines be read as state.
        section = nullptr;
    }

    void StartSection(const std::string& name)
    {
        if (name == "--common")
            section = &shader.common;
        else if (shader.passes.empty())
            Refuse("a source outside of a pass");
        else if (name == "--vertex")
            section = &shader.passes.back().vertex;
        else if (name == "--fragment")
            section = &shader.passes.back().fragment;
        else
            section = &shader.passes.back().compute;
        *section = Line(number + 1, 0);
    }

    void AddSource(const std::string& line)
    {
        if (!line.starts_with("#include")) {
            *section += line + "\n";
            return;
        }
        const size_t from = line.find('"'), to = line.rfind('"');
        // Both searches give the same place for a single quote, and npos for none.
        if (from == to)
            Refuse("#include takes a file name in quotes");
        const std::string file = line.substr(from + 1, to - from - 1);
        std::optional<std::string> text = ReadContent("shaders/" + file);
        if (!text)
            Refuse("no file \"" + file + "\"");
        // files[0] is the shader itself, so the first file taken in is number 1. Its text goes in
        // as it is, with no look at #include lines inside, and the second mark returns the count
        // to the line after this one.
        shader.files.push_back(file);
        *section += Line(1, shader.files.size() - 1) + *text + "\n" + Line(number + 1, 0);
    }

    // The name of a place is tried before a number. Fractions are cut off: 2450.7 gives 2450.
    int PlaceInQueue(const std::string& word)
    {
        Queue::Place place;
        return boost::describe::enum_from_string(word.c_str(), place) ? place : int(Number(word));
    }

    void Head(const std::vector<std::string>& words)
    {
        const std::string& what = words[0];
        if (what == "queue")
            shader.queue = PlaceInQueue(At(words, 1));
        else if (what == "tag")
            shader.tags.emplace_back(At(words, 1), At(words, 2));
        else if (what == "keywords")
            for (size_t i = 1; i < words.size(); i++)
                shader.keywords.push_back(Prop(words[i]).id);
        else if (what == "default") {
            // A single number is stored as a float, several as a Vector4 filled up with 0:
            // "default NAME 0.5" gives 0.5, "default NAME 1 0.5" gives (1, 0.5, 0, 0).
            Vector4 value(0);
            for (size_t i = 2; i < words.size() && i < 6; i++)
                value[i - 2] = Number(words[i]);
            if (At(words, 2) == words.back() && words.size() == 3)
                shader.defaults.Set(Prop(words[1]), value.x);
            else
                shader.defaults.Set(Prop(words[1]), value);
        } else
            Refuse("\"" + what + "\" is none of queue, tag, keywords, default, pass, kernel");
        // Values::Variant gives a keyword the bit of its place in this list, so 60 of them leave
        // the top four of 64 bits free.
        if (shader.keywords.size() > 60)
            Refuse("more than 60 keywords");
    }

    void State(const std::vector<std::string>& words)
    {
        ShaderPass& pass = shader.passes.back();
        const std::string& what = words[0];
        const std::string& value = At(words, 1);
        auto choose = [&](std::initializer_list<std::pair<const char*, int>> choices) {
            for (auto [name, number] : choices)
                if (value == name)
                    return number;
            Refuse("\"" + what + "\" can't be \"" + value + "\"");
        };
        if (what == "cull") {
            if (value == "off" || value == "front" || value == "back")
                pass.cull = value == "off" ? 0 : value == "front" ? 1 : 2;
            else
                pass.cull_property = Prop(value).id;
        } else if (what == "blend") {
            using enum ShaderPass::Blend;
            pass.blend = ShaderPass::Blend(choose({{"off", int(Off)},
                                                   {"alpha", int(Alpha)},
                                                   {"premultiplied", int(Premultiplied)},
                                                   {"add", int(Add)}}));
        } else if (what == "depth") {
            // Bit 0 is the test and bit 1 the write: "write" gives 2, so depth_test becomes false
            // and depth_write true.
            const int bits = choose({{"off", 0}, {"test", 1}, {"write", 2}, {"both", 3}});
            pass.depth_test = bits & 1;
            pass.depth_write = bits & 2;
        } else if (what == "color")
            pass.color_write = choose({{"off", 0}, {"on", 1}});
        else if (what == "define")
            pass.defines.push_back(value + (words.size() > 2 ? " " + words[2] : " 1"));
        else
            Refuse("\"" + what + "\" is none of cull, blend, depth, color, define");
    }

    ShaderStore& shader;
    std::istringstream in;
    int number = 0;
    std::string* section = nullptr;
};

} // namespace

std::optional<std::string> ReadContent(const std::string& file)
{
    // Searched for on the first call only; a later change of the setting has no effect here.
    static const std::filesystem::path folder = FindFolder();
    std::ifstream in(folder / file, std::ios::binary);
    if (!in)
        return std::nullopt;
    return std::string(std::istreambuf_iterator<char>(in), {});
}

std::unique_ptr<ShaderStore> ParseShader(const std::string& name, const std::string& text)
{
    auto shader = std::make_unique<ShaderStore>();
    shader->name = name;
    shader->files = {name + ".shader"};
    try {
        Parser(*shader, text).Parse();
    } catch (const std::runtime_error& error) {
        Log::Error("shader " + name + ", " + error.what());
        return nullptr;
    }
    return shader;
}

} // namespace engine
