/*
 * Replays the records of a scripted desktop as calls on the geometry thread. Play takes the
 * commands in order: material records fill a table, start_update hands that table over,
 * setentities sends a definition, and either kind of completion flushes. It does not wait for the
 * thread, so a test calls Settle before it looks.
 */
#pragma once
// A geometry that is fed with the scripted desktop's models.

#include "geometry/ModelTest.h"
#include "peers/Models.h"

class PeerModelTest : public ModelTest {
protected:
    // What the link makes of each record, as far as the geometry is concerned.
    void Play(const std::vector<peers::Frame>& frames)
    {
        // Starts anew with each call, so the frames must bring their materials before the
        // start_update that uses them.
        GeomBkgndThread::MaterialTable materials{default_material};
        for (auto& [record, raw] : frames) {
            const std::string cmd = record.at("cmd");
            auto field = [&, &record = record](const char* name, auto otherwise) {
                return record.value(name, otherwise);
            };
            if (cmd == "materials") {
                // Slot 0 stays the default. Two names give three slots, the last two empty, and a
                // material record fills the first empty one, so there must be no more such records
                // than names.
                materials.resize(1 + field("names", std::vector<std::string>()).size());
            } else if (cmd == "material") {
                const double width = record["material_def"].value("width", 0.0) * QCommand::SCALE;
                const double height = record["material_def"].value("height", 0.0) * QCommand::SCALE;
                *std::find(materials.begin(), materials.end(), nullptr) =
                    MakeMaterial(record["name"], width, height);
            } else if (cmd == "start_update") {
                thread->RStartUpdate(field("id_list", std::vector<int>()),
                                     field("v", std::vector<double>()), Visibility::Hidden,
                                     materials);
            } else if (cmd == "setentities") {
                std::vector<QDynComp> dyncomps;
                for (auto& entry : field("dyncomp", peers::Json::array()))
                    dyncomps.push_back({entry["id"], entry["attrs"]});
                const auto v = field("v", std::vector<double>());
                thread->RSetEntities(field("id", 0), RawBytes(raw), {},
                                     v.empty() ? 0 : static_cast<int>(v[0]), field("name", ""),
                                     dyncomps);
            } else if (cmd == "modelcomplete" || cmd == "updatecomplete") {
                thread->RFlush(false);
            }
        }
    }
};
