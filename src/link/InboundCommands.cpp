#include "link/InboundCommands.h"

#include <algorithm>
#include <map>
#include <stdexcept>

#include "core/RunState.h"
#include "engine/frame/Log.h"

namespace {

// The empty one is another user's position.
constexpr std::string_view OTHERS[] = {"",
                                       "mouse",
                                       "clearmodel",
                                       "select_mat",
                                       "new_mat",
                                       "skm_loaded",
                                       "texturescomplete",
                                       "cancelwait",
                                       "setconfig",
                                       "teleport",
                                       "model_filename_save",
                                       "text_on_controller",
                                       "components",
                                       "component_thumbnail",
                                       "get_file",
                                       "list_files",
                                       "recdata",
                                       "found_faces",
                                       "start_tutorial_video",
                                       "point_cloud",
                                       "point_cloud_data",
                                       "private_warehouse_reply",
                                       "load_remote_model",
                                       "disconnected",
                                       "debug"};

// Only from who has begun the model.
constexpr std::string_view CHANGE_THE_MODEL[] = {"materials",
                                                 "material",
                                                 "pbrmat",
                                                 "texture",
                                                 "notes",
                                                 "notes_delta",
                                                 "material_video",
                                                 "custom_scene_data",
                                                 "start_update",
                                                 "setentities",
                                                 "addentities",
                                                 "remove_cdefs",
                                                 "modelcomplete",
                                                 "updatecomplete",
                                                 "auto_transform_cdefs_done",
                                                 "layers",
                                                 "scenes",
                                                 "set_scene",
                                                 "set_scene_shadow_info",
                                                 "shadow_info",
                                                 "model_filename",
                                                 "selection",
                                                 "selection_client",
                                                 "start_tutorial"}; // says what is allowed in it

struct Slot {
    InboundCommands::Handler handler;
    bool warned = false;
};
struct Slots {
    std::map<std::string, Slot, std::less<>> by_name;
    Slots()
    {
        for (std::string_view cmd : OTHERS)
            by_name[std::string(cmd)];
        for (std::string_view cmd : CHANGE_THE_MODEL)
            by_name[std::string(cmd)];
    }
};
RunState<Slots> slots;

} // namespace

void InboundCommands::Fill(std::string_view cmd, Handler handler)
{
    auto slot = slots->by_name.find(cmd);
    if (slot == slots->by_name.end())
        throw std::invalid_argument("no such command: " + std::string(cmd));
    slot->second = {std::move(handler), false};
}

bool InboundCommands::Dispatch(const Inbound& in)
{
    auto found = slots->by_name.find(in.record.cmd);
    if (found == slots->by_name.end())
        return false;
    Slot& slot = found->second;
    if (slot.handler) {
        auto handler = slot.handler; // it may fill its own slot anew
        handler(in);
    } else if (!std::exchange(slot.warned, true)) {
        engine::Log::Warning("Nobody handles \"" + in.record.cmd + "\" yet");
    }
    return true;
}

bool InboundCommands::ChangesTheModel(const QCommand& record)
{
    const bool is_option = record.cmd == "setconfig" && record.name != "cloud_server";
    return is_option ||
           std::ranges::find(CHANGE_THE_MODEL, record.cmd) != std::end(CHANGE_THE_MODEL);
}
