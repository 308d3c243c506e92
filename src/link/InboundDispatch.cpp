// The records that the hub handles itself, beside those of a model load.

#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "engine/platform/Numbers.h"
#include "engine/platform/Text.h"
#include "geometry/GeomBkgndThread.h"
#include "geometry/Geometry.h"
#include "link/ILayersAndScenes.h"
#include "link/ISaveCommand.h"
#include "link/LocalThreadConnection.h"
#include "link/MouseReporter.h"
#include "link/NetworkConn.h"

using namespace engine;

static Model::Scene* FindScene(Model& model, const QCommand& record)
{
    auto& scenes = model.all_scenes;
    const bool there = record.id >= 0 && static_cast<size_t>(record.id) < scenes.size();
    return there ? &scenes[static_cast<size_t>(record.id)] : nullptr;
}

void NetworkConn::ProcessIncomingLocalCommand(const std::shared_ptr<LocalThreadConnection>& from,
                                              const QCommand& command, bool is_standalone)
{
    // Any machine nearby can connect, also while the person edits a file of their own.
    if (!HasBegunTheModel(from) && InboundCommands::ChangesTheModel(command)) {
        if (command.cmd == "setconfig" && from && from->KeepOption(command))
            return; // it may begin its own
        engine::Log::Warning(NumberOfLastLine() + "\"" + command.cmd +
                             "\" for a model that somebody else has begun");
        return;
    }
    if (!InboundCommands::Dispatch({command, from, is_standalone}))
        engine::Log::Warning(NumberOfLastLine() + "Unexpected local command: " + command.cmd);
}

void NetworkConn::Fill(const char* cmd, void (*handle)(NetworkConn&, const Inbound&))
{
    InboundCommands::Fill(
        cmd, [handle](const Inbound& in) { handle(*SceneLoader::Get<NetworkConn>(), in); });
}

void NetworkConn::FillOwnSlots()
{
    Fill("", [](NetworkConn&, const Inbound& in) {
        if (in.local_conn)
            in.local_conn->ReceiveRemotePlayerPosition(in.record.rawdata);
    });
    Fill("mouse", [](NetworkConn&, const Inbound& in) {
        if (in.record.v.empty())
            SceneLoader::Get<MouseReporter>()->MouseInactive();
        else
            SceneLoader::Get<MouseReporter>()->MouseActive(QCommand::Vec3dList(in.record.v));
    });
    Fill("layers", [](NetworkConn& hub, const Inbound& in) { hub.Layers(in.record); });
    Fill("scenes", [](NetworkConn& hub, const Inbound& in) {
        hub.model->all_scenes.clear();
        for (const std::string& name : in.record.names)
            hub.model->all_scenes.push_back({name, {}, {}, nullptr});
        if (auto pages = Offered<ILayersAndScenes>())
            pages->UpdatedSceneList();
    });
    Fill("set_scene", [](NetworkConn& hub, const Inbound& in) {
        if (auto* scene = FindScene(*hub.model, in.record)) {
            scene->v_location = in.record.v;
            scene->hidden_layers.reset();
            if (in.record.id_list.given)
                scene->hidden_layers = in.record.id_list;
        }
    });
    Fill("set_scene_shadow_info", [](NetworkConn& hub, const Inbound& in) {
        if (auto* scene = FindScene(*hub.model, in.record))
            scene->shadow_info = std::make_shared<const QCommand>(in.record);
    });
    Fill("shadow_info", [](NetworkConn& hub, const Inbound& in) {
        hub.model->SetShadowAndFogInfoFromNetwork(in.record, false);
        if (hub.IsViewingCloudModel())
            hub.model->saved_initial_cloud_shadow_info =
                std::make_shared<const QCommand>(in.record);
    });
    Fill("setconfig", [](NetworkConn& hub, const Inbound& in) { hub.SetConfig(in.record); });
    Fill("model_filename", [](NetworkConn& hub, const Inbound& in) {
        hub.model->remote_filename = in.record.name;
        hub.model->model_guid = in.record.names.empty() ? "" : in.record.names[0];
        hub.model->RestorePositionInNewModel();
    });
    Fill("model_filename_save",
         [](NetworkConn& hub, const Inbound& in) { hub.ModelFilenameSave(in.record); });
    Fill("text_on_controller", [](NetworkConn&, const Inbound& in) {
        if (in.record.names.size() < 2) {
            SetErrorTextOnController(in.record.name);
            return;
        }
        ShowMessageBox({.title = in.record.names[0], .text = in.record.names[1]});
    });
    Fill("load_remote_model", [](NetworkConn& hub, const Inbound& in) {
        hub.LoadRemoteModel({.url = in.record.name, .muted = true});
    });
    Fill("disconnected", [](NetworkConn& hub, const Inbound&) {
        hub.ShutdownConn();
        Log("Lost connection");
    });
    Fill("debug", [](NetworkConn&, const Inbound& in) {
        engine::Log::Info("net debug: " + in.record.name);
    });
}

void NetworkConn::SetConfig(const QCommand& record)
{
    if (record.name == "cloud_server") {
        if (record.names.empty())
            throw BadRecord("\"cloud_server\" without an address");
        cloud_base_url = record.names[0];
    } else
        model->SetConfig(record.name, record.v, {}, IsViewingCloudModel());
}

// How many folders lie around this one, and itself.
static int Depth(const Model::Layer& folder)
{
    int depth = 1;
    for (auto around = folder.folder; around; around = around->folder)
        depth++;
    return depth;
}

void NetworkConn::Layers(const QCommand& record)
{
    constexpr int DEEPEST = 100; // what would lie deeper stands beside the folder that it names
    using Layer = Model::Layer;
    if (record.id_list.size() < record.names.size())
        throw BadRecord("layers without a word on whether they show");
    std::vector<std::shared_ptr<Layer>> layers;
    for (size_t i = 0; i < record.names.size(); i++) {
        auto layer = std::make_shared<Layer>();
        layer->name = record.names[i];
        layer->self_visible = layer->default_visible = record.id_list[i] & 1;
        layers.push_back(std::move(layer));
    }

    std::unordered_map<int, bool> was_expanded;
    for (const auto& layer : model->all_layers)
        for (auto folder = layer->folder; folder; folder = folder->folder)
            was_expanded[folder->entity_id] = folder->expanded;

    // "12,3,0,5!:Name": folder 12 in folder 3 holds the layers 0 and 5, and is hidden.
    std::unordered_map<int, std::shared_ptr<Layer>> folders;
    std::vector<std::shared_ptr<Layer>> all_folders;
    for (const std::string& entry : record.history) {
        const size_t colon = entry.find(':');
        if (colon == entry.npos)
            continue;
        std::string numbers = entry.substr(0, colon);
        const size_t last = numbers.find_last_not_of('!');
        const bool hidden = last != numbers.size() - 1;
        numbers.resize(last + 1);
        std::vector<int> ids;
        for (std::string_view id : Split(numbers, ","))
            ids.push_back(ParseInt(id).value_or(-1));
        if (ids.size() < 2)
            continue;
        auto folder = std::make_shared<Layer>();
        folder->is_folder = true;
        folder->name = entry.substr(colon + 1);
        folder->self_visible = folder->default_visible = !hidden;
        folder->entity_id = ids[0];
        if (auto parent = folders.find(ids[1]); parent != folders.end())
            folder->folder =
                Depth(*parent->second) < DEEPEST ? parent->second : parent->second->folder;
        folder->expanded = was_expanded[ids[0]];
        for (size_t i = 2; i < ids.size(); i++)
            if (ids[i] >= 0 && static_cast<size_t>(ids[i]) < layers.size())
                layers[static_cast<size_t>(ids[i])]->folder = folder;
        all_folders.push_back(folder);
        folders[ids[0]] = std::move(folder);
    }

    model->all_layers = std::move(layers);
    model->all_layer_folders = std::move(all_folders);
    if (!record.v.empty() && record.v[0] > 0) {
        model->cloud_layers = true;
        Thread().RSetLayersForCloud(model->VisibleLayers());
    }
    if (auto pages = Offered<ILayersAndScenes>())
        pages->UpdatedLayerList();
}

void NetworkConn::ModelFilenameSave(const QCommand& record)
{
    MessageBoxRequest box;
    box.title = "Error";
    box.is_red = true;
    switch (record.id) {
    case 1:
        model->remote_filename = record.name;
        if (!record.names.empty())
            model->model_guid = record.names[0];
        SetErrorTextOnController("saved");
        return;
    case 0:
        box.text = "Failed to save file '" + record.name + "'";
        break;
    case -2:
        box.text = "File saving is disabled in SketchUp";
        break;
    case -1:
        box.title = "Save model...";
        box.is_red = false;
        box.text = "This model will be saved in the file\n" + record.name;
        box.force_ok_text_with_cancel = "OK";
        box.click_ok = [name = record.name](int) {
            if (auto command = Offered<ISaveCommand>())
                command->ExecuteSave(name);
        };
        break;
    default:
        return;
    }
    ShowMessageBox(std::move(box));
}
