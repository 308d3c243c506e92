/*
 * Renders a scene into a 16 by 16 target and reads it back as pixels that a test can compare. A
 * test fills the scene under root with Paint and Add, calls Draw to render the camera once, and
 * asks the returned Picture for its pixels. The constructor resets the global properties and the
 * surroundings, which outlive a single test and would otherwise carry over into the next picture.
 */
#pragma once
// A small scene with one camera that looks along +Z at the origin, and its picture's pixels.

#include <fstream>

#include <gtest/gtest.h>

#include "engine/frame/Frame.h"
#include "engine/gpu/Camera.h"
#include "engine/scene/Template.h"

namespace engine {

struct Pixel {
    // A colour written with three numbers is opaque, so it equals only a pixel whose alpha reads
    // 255.
    int r, g, b, a = 255;
    bool operator==(const Pixel&) const = default;
    friend std::ostream& operator<<(std::ostream& out, const Pixel& p)
    {
        return out << "(" << p.r << ", " << p.g << ", " << p.b << ", " << p.a << ")";
    }
};
constexpr Pixel BLACK{0, 0, 0}, RED{255, 0, 0}, GREEN{0, 255, 0}, BLUE{0, 0, 255},
    WHITE{255, 255, 255};

struct Picture {
    Image image;
    explicit Picture(Ref<Texture> texture) : image(ReadTexture(texture, Format::RGBA32)) {}
    // With four bytes to a pixel, (3, 2) in a picture 16 wide starts at byte (2 * 16 + 3) * 4 =
    // 140. Keep x below the width, or the offset falls into another row.
    Pixel At(int x, int y) const // from the lower left corner
    {
        const uint8_t* p = &image.pixels.at((size_t(y) * image.width + x) * 4);
        return {p[0], p[1], p[2], p[3]};
    }
    Pixel Middle() const { return At(image.width / 2, image.height / 2); }
    void Save(const std::string& file) const
    {
        const std::vector<uint8_t> png = EncodePng(image);
        std::ofstream(file, std::ios::binary)
            .write(reinterpret_cast<const char*>(png.data()), png.size());
    }
};

class Gpu : public testing::Test {
protected:
    Gpu()
    {
        root = SceneObject::Create("Root");
        // The target exists already, since member initializers run before this body, but root has
        // to be made first as the camera's parent.
        camera = AddCamera("Camera", target);
        GlobalProperties().Clear();
        TheSurroundings() = {};
    }
    ~Gpu() override
    {
        DestroyNow(root);
        DestroyNow(target);
        Frame::Step(0); // ends the draws of this frame
    }

    // Two units of the world are as high as the picture.
    Ref<Camera> AddCamera(std::string name, Ref<RenderTexture> into)
    {
        Ref<Camera> made = SceneObject::Create(std::move(name), root->transform)->Add<Camera>();
        made->transform->SetPosition({0, 0, -5});
        made->orthographic = true;
        made->target = into;
        made->SetEnabled(false); // draws when told to
        return made;
    }
    Ref<Material> Paint(const char* shader, Color color)
    {
        Ref<Material> material = Material::Create(Resource<Shader>(shader));
        material->Set("_Color", color);
        return material;
    }
    Ref<MeshRenderer> Add(const char* mesh, Ref<Material> material, Vector3 place = {0, 0, 0})
    {
        Ref<SceneObject> object = SceneObject::Create(mesh, root->transform);
        object->transform->SetPosition(place);
        object->Add<MeshHolder>()->mesh = Resource<Mesh>(mesh);
        Ref<MeshRenderer> renderer = object->Add<MeshRenderer>();
        renderer->materials = {material};
        return renderer;
    }
    Picture Draw()
    {
        camera->Render();
        return Picture(target);
    }

    Ref<SceneObject> root;
    // Being square, it shows two units across as well, so one unit covers 8 pixels.
    Ref<RenderTexture> target =
        RenderTexture::Create({.width = 16, .height = 16, .depth_bits = 24, .srgb = true});
    Ref<Camera> camera;
};

} // namespace engine
