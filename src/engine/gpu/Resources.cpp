// What Resource<…> finds of this folder's things: materials by their registered builders, shaders
// and pictures by their files.

#include <map>

#include "engine/frame/Log.h"
#include "engine/gpu/Store.h"
#include "engine/scene/Template.h"

namespace engine {

namespace {

struct Recipe {
    std::string shader;
    std::function<void(Material&)> fill;
};
// Made on first use, because AddMaterial is called while constants of other files are still being
// set up. The transparent comparison lets find take a string_view as it is.
std::map<std::string, Recipe, std::less<>>& Recipes()
{
    static std::map<std::string, Recipe, std::less<>> recipes;
    return recipes;
}

// A path without a recipe gives null and logs nothing. A missing shader is logged, but the
// material is still made and filled, with no shader in it.
Ref<Object> LoadMaterial(std::string_view path)
{
    auto found = Recipes().find(path);
    if (found == Recipes().end())
        return {};
    Ref<Shader> shader = Resource<Shader>(found->second.shader);
    if (!shader)
        Log::Error("material " + std::string(path) + ": there is no shader " +
                   found->second.shader);
    Ref<Material> material = Material::Create(shader);
    // The part after the last slash: "Pointers/Red" becomes "Red". Without a slash, npos + 1 wraps
    // to 0 and the whole path is kept.
    material->name = path.substr(path.rfind('/') + 1);
    found->second.fill(*material);
    return material;
}

template <class T>
Ref<Object> LoadShader(std::string_view path)
{
    const std::string name(path);
    std::optional<std::string> text = ReadContent("shaders/" + name + ".shader");
    return text ? MakeShader<T>(name, *text) : nullptr;
}

Ref<Object> LoadTexture(std::string_view path)
{
    // The first file found decides: if the .png can't be decoded, the .jpg isn't tried.
    for (const char* ending : {".png", ".jpg"}) {
        std::optional<std::string> file = ReadContent("pictures/" + std::string(path) + ending);
        if (!file)
            continue;
        std::optional<Image> image =
            DecodeImage({reinterpret_cast<const uint8_t*>(file->data()), file->size()});
        if (!image) {
            Log::Error("picture " + std::string(path) + " is damaged");
            return {};
        }
        Ref<Texture> texture = Texture::Create(*image);
        texture->name = path.substr(path.rfind('/') + 1);
        return texture;
    }
    return {};
}

// The loaders are registered while this constant is set up. Each has to return true for the next
// to be reached.
const bool LOADED = AddResourceLoader(typeid(Material), LoadMaterial) &&
                    AddResourceLoader(typeid(Shader), LoadShader<Shader>) &&
                    AddResourceLoader(typeid(ComputeProgram), LoadShader<ComputeProgram>) &&
                    AddResourceLoader(typeid(Texture), LoadTexture);

} // namespace

bool AddMaterial(std::string path, std::string shader, std::function<void(Material&)> fill)
{
    // A path that is added again replaces the earlier recipe.
    Recipes()[std::move(path)] = {std::move(shader), std::move(fill)};
    return true;
}

} // namespace engine
