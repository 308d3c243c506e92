#include "app/stage/Command.h"

#include <cmath>
#include <map>

#include "engine/platform/Numbers.h"

using namespace engine;

namespace {

std::map<std::string, CommandBody>& Commands()
{
    static std::map<std::string, CommandBody> commands;
    return commands;
}

[[noreturn]] void Refuse(const char* key, const std::string& wanted)
{
    throw std::invalid_argument("\"" + std::string(key) + "\" must be " + wanted);
}

void Run(const std::string& line, JsonWriter& answer)
{
    JsonValue parsed = ParseJson(line);
    if (parsed.Is() != JsonValue::Kind::Object)
        throw std::invalid_argument("a command is a JSON object");
    Arguments arguments(parsed);
    auto name = arguments.NeededText("do");
    auto command = Commands().find(name);
    if (command == Commands().end())
        throw std::invalid_argument("unknown command \"" + name + "\"");
    command->second(arguments, answer);
}

} // namespace

Arguments::Arguments(JsonValue line) : line(std::move(line)) {}

const JsonValue* Arguments::Find(const char* key)
{
    known.insert(key);
    return line.Find(key);
}
std::optional<double> Arguments::Number(const char* key, double lowest, double highest)
{
    auto value = Find(key);
    if (!value)
        return {};
    if (value->Is() != JsonValue::Kind::Number || value->Number() < lowest ||
        value->Number() > highest)
        Refuse(key, "a number from " + NumberText(lowest) + " to " + NumberText(highest));
    return value->Number();
}
std::optional<int> Arguments::Whole(const char* key, int lowest, int highest)
{
    auto value = Number(key, lowest, highest);
    if (value && *value != std::floor(*value))
        Refuse(key, "a whole number");
    return value ? std::optional(int(*value)) : std::nullopt;
}
std::optional<bool> Arguments::Truth(const char* key)
{
    auto value = Find(key);
    if (!value)
        return {};
    if (value->Is() != JsonValue::Kind::Bool)
        Refuse(key, "true or false");
    return value->Bool();
}
std::optional<std::string> Arguments::Text(const char* key)
{
    auto value = Find(key);
    if (!value)
        return {};
    if (value->Is() != JsonValue::Kind::Text)
        Refuse(key, "a text");
    return value->Text();
}
std::string Arguments::NeededText(const char* key)
{
    auto text = Text(key);
    if (!text)
        throw std::invalid_argument("\"" + std::string(key) + "\" is missing");
    return *text;
}
std::vector<float> Arguments::Numbers(const JsonValue& value, const char* key, size_t count)
{
    auto wanted = "a list of " + std::to_string(count) + " numbers";
    if (value.Is() != JsonValue::Kind::List || value.List().size() != count)
        Refuse(key, wanted);
    std::vector<float> numbers;
    for (auto& number : value.List()) {
        if (number.Is() != JsonValue::Kind::Number || std::abs(number.Number()) > 1e30)
            Refuse(key, wanted);
        numbers.push_back(float(number.Number()));
    }
    return numbers;
}
std::optional<Vector3> Arguments::Vector(const char* key)
{
    auto value = Find(key);
    if (!value)
        return {};
    auto n = Numbers(*value, key, 3);
    return Vector3(n[0], n[1], n[2]);
}
std::optional<Vector2> Arguments::Pair(const char* key)
{
    auto value = Find(key);
    if (!value)
        return {};
    auto n = Numbers(*value, key, 2);
    return Vector2(n[0], n[1]);
}
std::vector<Vector2> Arguments::Pairs(const char* key)
{
    auto value = Find(key);
    if (!value || value->Is() != JsonValue::Kind::List)
        Refuse(key, "a list");
    std::vector<Vector2> pairs;
    for (auto& pair : value->List()) {
        auto n = Numbers(pair, key, 2);
        pairs.emplace_back(n[0], n[1]);
    }
    return pairs;
}
void Arguments::Finish() const
{
    for (auto& [key, value] : line.Object())
        if (!known.contains(key))
            throw std::invalid_argument("unknown key \"" + key + "\"");
}

bool AddCommand(std::string name, CommandBody run)
{
    return Commands().emplace(std::move(name), std::move(run)).second;
}

std::string Answer(const std::string& line)
{
    try {
        JsonWriter answer;
        answer.Begin('{');
        Run(line, answer);
        answer.End('}');
        auto text = answer.Take();
        return text == "{}" ? "{\"ok\":true}" : text;
    } catch (const std::exception& error) {
        JsonWriter answer;
        answer.Begin('{');
        answer.Key("error");
        answer.Text(error.what());
        answer.End('}');
        return answer.Take();
    }
}

Stage& TheStage()
{
    static Stage stage;
    return stage;
}
