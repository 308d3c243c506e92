// Where the person last saw each model, outside the room: one entry a model, "key!x!y!z!yaw!scale",
// joined by "!!", the oldest first.

#include "core/MessageBox.h"
#include "core/Offered.h"
#include "core/Options.h"
#include "core/SceneLoader.h"
#include "engine/platform/Numbers.h"
#include "engine/platform/Text.h"
#include "geometry/Geometry.h"
#include "model/INavigationSide.h"
#include "model/Model.h"
#include "render/TableauChanger.h"

using namespace engine;

namespace {

const std::string PREFERENCE = "unity_recent_locations";
constexpr size_t MAX_LENGTH = 20;

std::vector<std::string> Read()
{
    const std::string stored = MessageBox::ReadRegistry(PREFERENCE, "");
    const auto pieces = Split(stored, "!!");
    std::vector<std::string> entries(pieces.begin(), pieces.end());
    std::erase(entries, "");
    return entries;
}

void Write(const std::vector<std::string>& entries)
{
    std::string text;
    for (const std::string& entry : entries)
        text += (text.empty() ? "" : "!!") + entry;
    MessageBox::WriteRegistry(PREFERENCE, text);
}

// Empty: this model can't be told from others.
std::string KeyOf(const Model& model, bool complete)
{
    std::string key = model.local_filename;
    if (key.empty() && !model.model_guid.empty()) {
        key = model.model_guid;
        if (complete)
            key += model.remote_filename;
    }
    std::replace(key.begin(), key.end(), '!', '?');
    return key;
}

} // namespace

void Model::SavePositionInExistingModel()
{
    const std::string key = KeyOf(*this, false);
    if (!geometry || key.empty())
        return;
    auto entries = Read();
    const size_t removed =
        std::erase_if(entries, [&](const std::string& entry) { return entry.starts_with(key); });
    // Of its turn only the yaw is kept: a flipped model would come back overhead.
    const auto navigation = Offered<INavigationSide>();
    const bool upright = !navigation || navigation->ModelIsStraightUp();
    if (TableauChanger::currentTableau() == TableauChanger::Outside && upright) {
        const Vector3 at = transform->Position();
        const float yaw = EulerDegrees(transform->Rotation()).y;
        std::string entry = KeyOf(*this, true);
        for (float number : {at.x, at.y, at.z, yaw, transform->LocalScale().y})
            entry += "!" + NumberText(number);
        entries.push_back(entry);
        if (entries.size() > MAX_LENGTH)
            entries.erase(entries.begin(), entries.end() - MAX_LENGTH);
        Write(entries);
    } else if (removed > 0) {
        Write(entries);
    }
}

void Model::RestorePositionInNewModel()
{
    const std::string key = KeyOf(*this, true);
    if (!GetRememberLocationOption() || !geometry || key.empty())
        return;
    std::string found;
    for (const std::string& entry : Read())
        if (entry.starts_with(key + "!"))
            found = entry;
    if (found.empty())
        return;
    std::vector<float> numbers;
    for (std::string_view field : Split(std::string_view(found).substr(key.size() + 1), "!"))
        numbers.push_back(static_cast<float>(ParseNumber(field).value_or(0)));
    const bool all_finite = std::all_of(numbers.begin(), numbers.end(),
                                        [](float number) { return std::isfinite(number); });
    if (numbers.size() < 5 || !all_finite || numbers[4] < 1e-5f || numbers[4] >= 100000)
        return;

    // Once a round, until the new model stands.
    auto wait = std::make_shared<std::function<void()>>();
    *wait = [model = Ref<Model>(this), remembered = std::weak_ptr(geometry), numbers,
             again = std::weak_ptr(wait)] {
        auto navigation = Offered<INavigationSide>();
        if (!model || !navigation || model->geometry != remembered.lock())
            return;
        using Teleports = INavigationSide::Teleports;
        if (navigation->TeleportsSinceLastClear() == Teleports::NotYet)
            SceneLoader::OneShotEvent([next = again.lock()] { (*next)(); });
        else if (navigation->TeleportsSinceLastClear() == Teleports::None)
            navigation->TeleportRegular({numbers[0], numbers[1], numbers[2]}, numbers[3],
                                        numbers[4]);
    };
    SceneLoader::OneShotEvent([wait] { (*wait)(); });
}
