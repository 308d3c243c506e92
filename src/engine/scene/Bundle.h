#pragma once
// Scenes that arrived as data, see Scenes::ReadBundle.

#include <string>

namespace engine {

// Frees what the bundle brought, once its scene is built or no longer wanted.
void ForgetBundle(const std::string& scene_name);

} // namespace engine
