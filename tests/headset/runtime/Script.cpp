/*
 * Turns lines of JSON into the state of a simulated headset. Read collects the complete lines,
 * holds back those meant for a later frame and hands the others to Apply, which overwrites only
 * the fields a line names. Report works the other way and appends what happened to a second file.
 */
#include "headset/runtime/Script.h"

#include <cstdlib>
#include <iostream>

using nlohmann::json;

namespace {

const char* FileName()
{
    const char* name = std::getenv("TEST_HEADSET");
    return name ? name : "";
}

glm::dquat Turn(double left, double up)
{
    // The right factor acts first: the tilt is about the pose's own x axis, which the turn to the
    // left then carries along, so the horizon stays level.
    return glm::angleAxis(glm::radians(left), glm::dvec3(0, 1, 0)) *
           glm::angleAxis(glm::radians(up), glm::dvec3(1, 0, 0));
}

void Change(Pose& pose, const json& change)
{
    if (auto at = change.find("at"); at != change.end())
        pose.at = {(*at)[0], (*at)[1], (*at)[2]};
    if (auto turn = change.find("turn"); turn != change.end())
        pose.turn = Turn((*turn)[0], (*turn)[1]);
}

void Change(Script::Hand& hand, const json& change)
{
    Change(hand.aim, change);
    constexpr double LEANS_BACK = 50; // a fist's axis, against where its finger points
    // Multiplied on the right, the lean is about the hand's own x axis: with "turn" [0, 0] the aim
    // is level and the grip is tilted up by 50 degrees.
    hand.grip = {hand.aim.at, hand.aim.turn * Turn(0, LEANS_BACK)};
    hand.aim.at = hand.grip.at;
    // Unlike other values this one isn't kept: a line that moves the hand without "tracked" makes
    // it tracked again.
    hand.tracked = change.value("tracked", true);
}

template <class Value>
void Take(Value& value, const json& line, const char* key)
{
    if (auto found = line.find(key); found != line.end())
        value = found->get<Value>();
}

} // namespace

void Script::Apply(const json& line)
{
    if (line.contains("head"))
        Change(head, line["head"]);
    for (auto [i, name] : {std::pair(0, "left"), {1, "right"}})
        if (line.contains(name))
            Change(hands[i], line[name]);
    if (line.contains("inputs"))
        for (auto& [path, value] : line["inputs"].items())
            inputs[path] = value;
    if (line.contains("state")) {
        const std::string name = line["state"];
        exiting = name == "exiting";
        const std::map<std::string, Level> levels{{"exiting", Level::Idle},
                                                  {"idle", Level::Idle},
                                                  {"synchronized", Level::Synchronized},
                                                  {"visible", Level::Visible},
                                                  {"focused", Level::Focused}};
        // An unknown state throws std::out_of_range here.
        level = levels.at(name);
    }
    // Each one starts from the identity pose and queues behind those not yet taken.
    if (line.contains("recenter"))
        Change(recenterings.emplace_back(), line["recenter"]);
    Take(lost, line, "lose");
    Take(fail, line, "fail");
    Take(present, line, "present");
    Take(render, line, "render");
    Take(stage, line, "stage");
    Take(session, line, "session");
    Take(real_time, line, "real_time");
    Take(system, line, "system");
    Take(profile, line, "profile");
    Take(save, line, "save");
    Take(without, line, "without");
    Take(modes, line, "modes");
    Take(bounds, line, "bounds");
}

void Script::Read(int frame)
{
    if (name != FileName()) { // the next test in one process has a headset of its own
        *this = Script();
        name = FileName();
        file.open(name);
    }
    file.clear(); // it may have grown since its end was reached
    for (char letter; file.get(letter);) {
        // An unfinished line stays in part for the next Read, so the last line counts only once
        // its newline is there.
        if (letter != '\n') {
            part += letter;
            continue;
        }
        if (!part.empty())
            later.push_back(json::parse(part));
        part.clear();
    }
    std::vector<json> waiting;
    // With frame 4, a line for 5 waits and one for 4 or without "frame" applies now, in the file's
    // order.
    for (const json& line : std::exchange(later, {}))
        if (line.value("frame", 0) > frame)
            waiting.push_back(line);
        else
            Apply(line);
    later = std::move(waiting);
}

void Script::Report(const json& what)
{
    if (what.contains("fault"))
        std::cerr << "test headset: " << what["fault"] << "\n";
    // The temporary stream closes at the end of the statement, so each line is written out at
    // once.
    if (*FileName())
        std::ofstream(std::string(FileName()) + ".report", std::ios::app) << what << "\n";
}
