/*
 * Draws small scenes and compares single pixels with the colours that follow from the scene's
 * geometry. The Gpu fixture supplies root, camera and target; Add puts a mesh with a material into
 * the scene, Paint makes a plain material, and Draw renders and returns the picture. The tests
 * cover culling, colour curves, drawing order, command buffers, light, fog and shadow, the display
 * and its eyes, and skinned meshes. Surroundings, the display and the camera callbacks are shared
 * by the whole program, so a test that hooks into them takes its listeners out again.
 */
#include "Stage.h"

#include "engine/gpu/Store.h"

using namespace engine;

TEST_F(Gpu, TrianglesShowTheSideTheyFace)
{
    struct Case {
        const char* what;
        Vector3 turn, scale;
        bool visible;
    };
    // Mirroring in x reverses the order of the corners on screen, yet the quad still faces the
    // camera and must stay visible. Scaling z by -1 moves no corner of a flat quad but turns its
    // facing round, so it vanishes. The order of corners on screen alone can't decide this.
    for (const Case& c : {Case{"towards the camera", {0, 0, 0}, {1, 1, 1}, true},
                          Case{"away from it", {0, 180, 0}, {1, 1, 1}, false},
                          Case{"mirrored", {0, 0, 0}, {-1, 1, 1}, true},
                          Case{"mirrored, away", {0, 180, 0}, {-1, 1, 1}, false},
                          Case{"inside out", {0, 0, 0}, {1, 1, -1}, false}}) {
        Ref<MeshRenderer> quad = Add("Quad", Paint("Lit", {1, 1, 1}));
        quad->transform->SetLocalRotation(Euler(c.turn));
        quad->transform->SetLocalScale(c.scale);
        EXPECT_EQ(Draw().Middle() != BLACK, c.visible) << c.what;
        // Otherwise a visible quad would still stand there for the next case.
        DestroyNow(quad->object);
    }
}

TEST_F(Gpu, RowZeroOfATextureIsAtTheBottom)
{
    // Red and green are row 0, blue and white row 1; At counts from the bottom too.
    Image image{2, 2, Format::RGB24, {255, 0, 0, 0, 255, 0, 0, 0, 255, 255, 255, 255}};
    Owned texture(Texture::Create(image));
    // Keeps the four texels from blending, so each quarter has one pure colour.
    texture->filter = Filter::Point;
    Ref<Material> material = Paint("Unlit", {1, 1, 1});
    material->Set("_MainTex", texture.Get());
    Add("Quad", material)->transform->SetLocalScale(Vector3(2));
    const Picture picture = Draw();
    EXPECT_EQ(picture.At(2, 2), RED);
    EXPECT_EQ(picture.At(13, 2), GREEN);
    EXPECT_EQ(picture.At(2, 13), BLUE);
    EXPECT_EQ(picture.At(13, 13), WHITE);
}

TEST_F(Gpu, ColoursKeepTheirValueThroughLinearLight)
{
    // A target without the curve holds linear light: (128 / 255) ^ 2.2 or so is 55 / 255.
    Owned linear(RenderTexture::Create({.width = 4, .height = 4}));
    Ref<Material> material = Paint("Unlit", {128 / 255.0f, 1, 0});
    Add("Quad", material);
    const Pixel shown{128, 255, 0}, light{55, 255, 0};
    // The material's colour is on the curve, and so is this target: 128 goes in and 128 comes out,
    // although light is computed linearly in between.
    EXPECT_EQ(Draw().Middle(), shown);
    camera->target = linear.Get();
    camera->Render();
    EXPECT_EQ(Picture(linear.Get()).Middle(), light);
    camera->target = target;

    // White, so that the texture alone sets the colour.
    material->Set("_Color", Color{1, 1, 1});
    const Image image{1, 1, Format::RGB24, {128, 255, 0}}, plain{1, 1, Format::RGB24, {55, 255, 0}};
    // The first texture holds 128 on the curve, the second 55 as linear light, which the last
    // argument says. Both are the same light and must look alike.
    Owned curved(Texture::Create(image)), straight(Texture::Create(plain, true, false));
    for (Ref<Texture> texture : {curved.Get(), straight.Get()}) {
        material->Set("_MainTex", texture);
        EXPECT_EQ(Draw().Middle(), shown);
    }
}

TEST_F(Gpu, TransparentThingsAreDrawnFarToNearWithinAQueue)
{
    Ref<Material> red = Paint("UnlitTransparent", {1, 0, 0}),
                  blue = Paint("UnlitTransparent", {0, 0, 1});
    Add("Quad", red, {0, 0, 0});
    Ref<MeshRenderer> other = Add("Quad", blue, {0, 0, -1});
    // The camera is at negative z, so blue at -1 is nearer and is drawn last, over red. At z = 1
    // it is the farther one and red covers it.
    EXPECT_EQ(Draw().Middle(), BLUE);
    other->transform->SetPosition({0, 0, 1});
    EXPECT_EQ(Draw().Middle(), RED);
    // A higher queue is drawn later whatever the distance, so blue covers red from behind. That
    // works because transparent things don't hide each other by depth.
    blue->queue = 3001;
    EXPECT_EQ(Draw().Middle(), BLUE);
    // Solid things hide what is behind them, whenever they are drawn.
    Add("Quad", Paint("Unlit", {0, 1, 0}), {0, 0, -2});
    EXPECT_EQ(Draw().Middle(), GREEN);
}

TEST_F(Gpu, SamplesSoftenEdges)
{
    // At 30 degrees the edges cut through pixels, which gives the samples something to average.
    Add("Quad", Paint("Unlit", {1, 1, 1}))->transform->SetRotation(Euler({0, 0, 30}));
    auto tones = [](const Picture& picture) {
        std::set<int> found;
        for (int x = 0; x < 16; x++)
            for (int y = 0; y < 16; y++)
                found.insert(picture.At(x, y).r);
        return found.size();
    };
    // One sample per pixel is either inside or outside: black and white, nothing between.
    EXPECT_EQ(tones(Draw()), 2u);
    Owned smooth(RenderTexture::Create(
        {.width = 16, .height = 16, .depth_bits = 24, .samples = 4, .srgb = true}));
    camera->target = smooth.Get();
    camera->Render();
    // Four samples allow the steps 0, 1/4, 1/2, 3/4 and 1 at an edge.
    EXPECT_GT(tones(Picture(smooth.Get())), 3u);
}

TEST_F(Gpu, CamerasShareACommandBufferEachWithItsOwnTarget)
{
    static const Prop HALF{"Half"};
    Owned small(RenderTexture::Create({.width = 8, .height = 8, .depth_bits = 24, .srgb = true}));
    Ref<Camera> second = AddCamera("Second", small.Get());
    second->transform->SetPosition({1, 0, -5}); // sees the quad in its left half

    Owned commands(CommandBuffer::Create("shared"));
    commands->GetTemporary(HALF, {.srgb = true}); // as large as the camera's target
    // Colour goes to the temporary, depth to the camera's own target. They are used together, so
    // the temporary has to follow the size of whichever camera runs the buffer.
    commands->SetTargets({HALF}, CAMERA_TARGET);
    // Clears the colour to blue and leaves the depth as it is.
    commands->ClearTarget(false, true, {0, 0, 1, 1});
    commands->Draw(Resource<Mesh>("Quad"), 0, Matrix4x4(1), Paint("Unlit", {1, 0, 0}), 0);
    // Back to the camera's target; the temporary is then free to be read.
    commands->SetTarget({});
    Ref<Material> show = Material::Create(Resource<Shader>("Blit"));
    // Looks up the temporary at the same pixel, dividing by its size through Half_size.zw. A size
    // left over from the other camera would shift the picture.
    Ref<Shader> shader = MakeShader<Shader>("Show", R"(
pass SHOW
depth off
--vertex
layout(location = 0) in vec4 position;
void main() { gl_Position = e_view_projection * position; }
--fragment
uniform sampler2D Half;
uniform vec4 Half_size;
out vec4 color;
void main() { color = texture(Half, gl_FragCoord.xy * Half_size.zw); }
)");
    // Replaces the shader of a finished material, which must take effect at the next draw.
    show->shader = shader;
    // Sets the view so that the square from 0 to 1 fills the target; the corners below rely on it.
    commands->UseUnitSquare();
    auto square = Mesh::Create("Square");
    square->vertices = {{0, 0, 0}, {0, 1, 0}, {1, 1, 0}, {1, 0, 0}};
    square->sub_meshes = {{Topology::Quads, {0, 1, 2, 3}}};
    commands->Draw(square, 0, Matrix4x4(1), show, 0);
    // Only after the last draw that reads it.
    commands->ReleaseTemporary(HALF);
    camera->Attach(Stage::BeforeOpaque, commands.Get());
    second->Attach(Stage::BeforeOpaque, commands.Get());

    const Picture first = Draw();
    EXPECT_EQ(first.Middle(), RED);
    EXPECT_EQ(first.At(0, 8), BLUE);
    // The same buffer runs again for a target half as wide, with another camera position. The quad
    // now lies at the left edge, and the rest is blue.
    second->Render();
    const Picture other(small.Get());
    EXPECT_EQ(other.At(1, 4), RED);
    EXPECT_EQ(other.At(6, 4), BLUE);
}

TEST_F(Gpu, ACameraDrawsInsideAnothersCull)
{
    Owned mirror(RenderTexture::Create({.width = 4, .height = 4, .depth_bits = 24, .srgb = true}));
    Ref<Camera> inner = AddCamera("Inner", mirror.Get());
    // Masks are bits: 2 is layer 1, where the hidden quad is, and 1 is layer 0. Only the inner
    // camera can see that quad.
    inner->culling_mask = 2;
    Ref<MeshRenderer> hidden = Add("Quad", Paint("Unlit", {0, 1, 0}));
    hidden->object->layer = 1;
    camera->culling_mask = 1;
    Ref<Material> glass = Paint("Unlit", {1, 1, 1});
    glass->Set("_MainTex", mirror.Get().As<Texture>());
    int culls = 0;
    auto token = Camera::before_cull.Add([&](Camera& drawing) {
        culls++;
        // The callback runs for every camera, also for the inner one rendered below. Without this
        // return it would call itself without end.
        if (&drawing != &*camera)
            return;
        engine::Draw(Resource<Mesh>("Quad"), 0, Matrix4x4(1), glass); // for this very picture
        // Renders a whole picture while the outer camera is about to cull, whose own state must
        // survive that. The mirror is then ready before the glass is drawn.
        inner->Render();
    });
    EXPECT_EQ(Draw().Middle(), GREEN);
    EXPECT_EQ(Draw().At(0, 0), BLACK);
    // Two pictures, each with the outer and the inner camera.
    EXPECT_EQ(culls, 4);
    // The callback refers to locals of this test, so it must not outlive them.
    Camera::before_cull.Remove(token);
    // With no callback nobody draws the glass, and the quad itself is on a layer that this camera
    // leaves out.
    EXPECT_EQ(Draw().Middle(), BLACK);
}

TEST_F(Gpu, DrawsOutliveWhatTheyNeed)
{
    Ref<Mesh> mesh = Mesh::Create("Short-lived");
    *mesh->vertices.insert(mesh->vertices.end(), {{-1, -1, 0}, {-1, 1, 0}, {1, 1, 0}});
    // One triangle that covers the upper left half. The pixel (6, 9) lies inside it and in front
    // of the quad at z = 1.
    mesh->sub_meshes = {{Topology::Triangles, {0, 1, 2}}};
    Ref<Texture> texture = Texture::Create({1, 1, Format::RGB24, {255, 0, 0}});
    Ref<Material> material = Paint("Unlit", {1, 1, 1});
    material->Set("_MainTex", texture);
    Owned commands(CommandBuffer::Create("late"));
    commands->Draw(mesh, 0, Matrix4x4(1), Paint("Unlit", {0, 1, 0}), 0);
    commands->Draw(Resource<Mesh>("Quad"), 0, glm::translate(Matrix4x4(1), {0, 0, 1}), material, 0);
    camera->Attach(Stage::BeforeOpaque, commands.Get());
    EXPECT_EQ(Draw().At(6, 9), GREEN);
    DestroyNow(mesh);
    // The recorded draw doesn't keep the mesh alive. It is skipped, and the quad behind it shows.
    EXPECT_EQ(Draw().At(6, 9), RED);
    DestroyNow(texture);
    const Pixel grey{128, 128, 128};
    // The material still names the destroyed texture; plain grey takes its place, and the draw
    // itself goes on.
    EXPECT_EQ(Draw().At(6, 9), grey);
}

TEST_F(Gpu, ALineFacesTheCamera)
{
    Ref<LineRenderer> line = SceneObject::Create("Line", root->transform)->Add<LineRenderer>();
    line->materials = {Paint("Unlit", {1, 1, 1})};
    line->start = {-1, 0, 0};
    line->end = {1, 0, 0};
    line->start_width = line->end_width = 0.5f;
    line->start_color = line->end_color = {1, 0, 0};
    const Picture front = Draw();
    EXPECT_EQ(front.At(2, 8), RED);
    EXPECT_EQ(front.At(2, 11), BLACK);
    // Seen from straight above, a strip lying in the plane of x and y would show only its edge.
    // The line has to turn its width towards the camera to cover the same pixel.
    camera->transform->SetPosition({0, 5, 0});
    camera->transform->SetRotation(Look({0, -1, 0}, {0, 0, 1}));
    EXPECT_EQ(Draw().At(2, 8), RED);
}

TEST_F(Gpu, AReplacementDrawsOnlyWhatHasTheTag)
{
    Ref<Shader> tagged =
        MakeShader<Shader>("Tagged", "tag Kind Far\n" + *ReadContent("shaders/Unlit.shader"));
    // The second pass has no code of its own: it shares that of the first, compiled with PASS_Far
    // defined. Green therefore means that the pass was picked by the tag's value, and blue that it
    // was not.
    Ref<Shader> replacement = MakeShader<Shader>("Replacement", R"(
pass Near
--vertex
layout(location = 0) in vec4 position;
void main() { gl_Position = e_view_projection * e_object_to_world * position; }
--fragment
uniform vec4 _Color;
out vec4 color;
void main()
{
#ifdef PASS_Far
    color = vec4(_Color.r, 1.0, 0.0, 1.0);
#else
    color = vec4(0.0, 0.0, 1.0, 1.0);
#endif
}
pass Far
)");
    // Nearer than the tagged quad, so it would cover the middle if it were drawn. It has no tag
    // "Kind" and is left out.
    Add("Quad", Paint("Unlit", {1, 0, 0}), {0, 0, -1});
    Ref<Material> material = Material::Create(tagged);
    material->Set("_Color", Color{0, 0, 1});
    Add("Quad", material);
    camera->Render(replacement, "Kind");
    EXPECT_EQ(Picture(target).Middle(), GREEN);
}

TEST_F(Gpu, FogLightAndSkySurroundTheScene)
{
    Surroundings& around = TheSurroundings();
    Add("Quad", Paint("Unlit", {1, 0, 0}));
    around.fog_color = {0, 0, 1};
    around.fog = Surroundings::FogMode::Linear;
    around.fog_start = 0;
    around.fog_end = 5; // as far as the quad is
    // At the end distance linear fog covers everything, so only its colour is left.
    EXPECT_EQ(Draw().Middle(), BLUE);
    around.fog = Surroundings::FogMode::ExponentialSquared;
    // Over a distance of 5 the exponent is (0.001 × 5)² = 0.000025, too little to change a byte.
    around.fog_density = 0.001f;
    EXPECT_EQ(Draw().Middle(), RED);
    around.fog = Surroundings::FogMode::Off;

    // The sky is behind everything, as far as the camera sees.
    around.sky = Paint("Unlit", {0, 1, 0});
    camera->orthographic = false;
    const Picture picture = Draw();
    EXPECT_EQ(picture.Middle(), RED);
    EXPECT_EQ(picture.At(1, 1), GREEN);
    // The sky's material is still set, but with a plain clear it isn't drawn.
    camera->clear = Clear::Color;
    EXPECT_EQ(Draw().At(1, 1), BLACK);
}

TEST_F(Gpu, ObjectsAreLitByTheProbesAroundThemAndTheSun)
{
    Surroundings& around = TheSurroundings();
    around.probes.resize(2);
    around.probes[0].position = {-10, 0, 0};
    around.probes[0].values[0] = 1; // red from everywhere
    around.probes[1].position = {10, 0, 0};
    // Nine values for each colour, so 9 + 2 is the third value of green. It depends on direction;
    // being negative, it lights what faces -z, where the camera is.
    around.probes[1].values[9 + 2] = -1; // green, from the camera's side
    Ref<MeshRenderer> quad = Add("Quad", Paint("Lit", {1, 1, 1}));
    // The camera moves along with the quad, which keeps the quad in the middle while the probes
    // around it change.
    auto drawn_at = [&](float x) {
        quad->transform->SetPosition({x, 0, 0});
        camera->transform->SetPosition({x, 0, -5});
        return Draw().Middle();
    };
    EXPECT_EQ(drawn_at(-10), RED);
    EXPECT_EQ(drawn_at(10), GREEN);
    const Pixel between = drawn_at(0);
    // At x = 0 both probes count for one half, and linear light of 0.5 is 188 on the curve.
    EXPECT_NEAR(between.r, 188, 1); // half of the light
    EXPECT_NEAR(between.g, 188, 1);

    // A single empty probe gives no light, so what follows comes from the sun alone.
    around.probes.assign(1, {});
    Ref<Light> sun = SceneObject::Create("Sun", root->transform)->Add<Light>();
    sun->color = {0, 0, 1};
    EXPECT_EQ(drawn_at(0), BLUE);
    // Turned round, the sun shines on the back of the quad, and the side in view stays black.
    sun->transform->SetRotation(Euler({0, 180, 0}));
    EXPECT_EQ(drawn_at(0), BLACK);
}

TEST_F(Gpu, NobodySeesTheDisplayButItsBuffersDraw)
{
    Display::SetSize(8, 8);
    Display::seen = false;
    camera->target = nullptr;
    Owned kept(RenderTexture::Create({.width = 4, .height = 4, .srgb = true}));
    Owned commands(CommandBuffer::Create("kept"));
    Ref<Material> red = Paint("Unlit", {1, 0, 0});
    // Draws into its own texture, so it has a result even when nobody looks at the display.
    commands->Blit({}, kept.Get(), red);
    camera->Attach(Stage::AfterTransparent, commands.Get());
    Add("Quad", red);
    camera->Render();
    const Pixel nothing{0, 0, 0, 0};
    // The display stays at zero, alpha included, while the attached buffer has run.
    EXPECT_EQ(Picture(Display::Target()).Middle(), nothing);
    EXPECT_EQ(Picture(kept.Get()).Middle(), RED);
    // Shared by the whole program; it has to be true again for what runs after this test.
    Display::seen = true;
    camera->Render();
    EXPECT_EQ(Picture(Display::Target()).Middle(), RED);
}

TEST_F(Gpu, EachEyeSeesItsOwnWay)
{
    // What lies straight ahead is a quarter of the picture above its lower edge, and from the left.
    const Eye ahead{.left = -1, .right = 3, .up = 3, .down = -1};
    Eye behind = ahead;
    behind.position = {20, 0, 0};
    behind.rotation = Euler({0, 180, 0});
    std::vector<Picture> taken;
    Display::SetSize(16, 16);
    // Each eye is a copy, so that the callback can be added to it. Both pictures pass through the
    // display's one target and must be copied in the callback.
    for (Eye eye : {ahead, behind}) {
        eye.take = [&] { taken.emplace_back(Display::Target()); };
        Display::eyes.push_back(eye);
    }
    camera->object->tag = "MainCamera";
    camera->SetEnabled(true);
    camera->orthographic = false;
    camera->target = nullptr;
    int culls = 0;
    const auto counting = Camera::before_cull.Add([&](Camera&) { culls++; });
    // Both quads are 10 in front of their eye. The camera is at z = -5, so the first eye looks to
    // z = 5; the second, moved to x = 20 and turned round, looks to z = -15. The green quad is
    // turned as well, to show its front.
    Add("Quad", Paint("Unlit", {1, 0, 0}), {0, 0, 5})->transform->SetLocalScale(Vector3(5));
    auto green = Add("Quad", Paint("Unlit", {0, 1, 0}), {20, 0, -15})->transform;
    green->SetLocalScale(Vector3(5));
    green->SetRotation(Euler({0, 180, 0}));

    camera->Render();
    // Before the checks, since the callbacks refer to taken and the eyes would stay for other
    // tests.
    Display::eyes.clear();
    Camera::before_cull.Remove(counting);
    // Culling is announced once for both eyes, not once for each.
    EXPECT_EQ(culls, 1);
    ASSERT_EQ(taken.size(), 2u);
    for (auto [eye, color] : {std::pair(0, RED), {1, GREEN}}) {
        for (int x : {3, 4})
            for (int y : {3, 4})
                EXPECT_EQ(taken[eye].At(x, y), color) << eye;
        for (auto [x, y] : {std::pair(4, 11), {11, 4}, {11, 11}})
            EXPECT_EQ(taken[eye].At(x, y), BLACK) << eye;
    }
}

TEST_F(Gpu, TheSunsShadowFallsOnWhatReceivesIt)
{
    // Of the map's one cascade, 20 m wide, the half with x > 0 lies behind something.
    Image map{2, 1, Format::RGFloat, std::vector<uint8_t>(16)};
    // Two floats for each texel: 100 and 0 for the half with x < 0, -100 and 0 for the half in
    // shadow.
    const std::array<float, 4> depths{100, 0, -100, 0};
    std::memcpy(map.pixels.data(), depths.data(), 16);
    Owned texture(Texture::Create(map, false, false));
    // Keeps the border between the halves sharp, so no pixel gets a mixture.
    texture->filter = Filter::Point;
    Properties& globals = GlobalProperties();
    globals.Set("VSM_ShadowTex", texture.Get());
    globals.Set("VSM_InvNumCascades", 1);
    // Brings the 20 m of the cascade to a width of 1.
    globals.Set("VSM_LightMatrix", glm::scale(Matrix4x4(1), Vector3(1 / 20.0f)));
    globals.Set("MVSMEnableShadows", 65536);
    // The model, and its map with it, stands 3 m to the left.
    globals.Set("VSM_WorldToModel", glm::translate(Matrix4x4(1), {3, 0, 0}));

    // An empty probe adds no light, so shadow is fully black.
    TheSurroundings().probes.resize(1);
    SceneObject::Create("Sun", root->transform)->Add<Light>();
    Ref<MeshRenderer> quad = Add("Quad", Paint("Lit", {1, 1, 1}), {-1, 0, 0});
    camera->transform->SetPosition({-1, 0, -5});
    // The quad at x = -1 is at -1 + 3 = 2 in the model, on the shadowed side. Without the shift it
    // would be lit.
    EXPECT_EQ(Draw().Middle(), BLACK);
    quad->receive_shadows = false;
    EXPECT_EQ(Draw().Middle(), WHITE);
    quad->receive_shadows = true;
    // -5 + 3 = -2 is on the free side, so the quad is lit although it receives shadows again.
    quad->transform->SetPosition({-5, 0, 0});
    camera->transform->SetPosition({-5, 0, -5});
    EXPECT_EQ(Draw().Middle(), WHITE);
}

TEST_F(Gpu, ASkinFollowsItsBones)
{
    // A square whose upper edge hangs on the second bone.
    Owned mesh(Mesh::Create("Skin"));
    mesh->vertices = {{-1, -1, 0}, {1, -1, 0}, {1, 0, 0}, {-1, 0, 0}};
    mesh->sub_meshes = {{Topology::Triangles, {0, 2, 1, 0, 3, 2}}};
    // One entry for each vertex, in the same order: the lower two hang on bone 0, the upper two on
    // bone 1, each with its full weight.
    for (const int bone : {0, 0, 1, 1})
        mesh->bones.push_back({{bone, 0, 0, 0}, {1, 0, 0, 0}});
    mesh->Changed();
    auto skin = SceneObject::Create("Skin", root->transform)->Add<SkinnedRenderer>();
    skin->mesh = mesh.Get();
    skin->materials = {Paint("Unlit", {1, 0, 0})};
    for (const char* name : {"Lower", "Upper"}) {
        // The bones are children of the skin, so moving the skin moves them too. They start at its
        // origin, which makes the identity the right bind pose.
        skin->bones.push_back(SceneObject::Create(name, skin->transform)->transform);
        mesh->bind_poses.push_back(Matrix4x4(1));
    }
    Picture picture = Draw();
    EXPECT_EQ(picture.At(8, 4), RED);
    EXPECT_EQ(picture.At(8, 12), BLACK);
    // Lifts only the upper edge, from y = 0 to 1, and stretches the square over the upper half of
    // the picture.
    skin->bones[1]->SetLocalPosition({0, 1, 0});
    EXPECT_EQ(Draw().At(8, 12), RED);
    // The bones come along, and the upper edge is back at y = 0. Applying the skin's own movement
    // a second time would put it lower still.
    skin->transform->SetLocalPosition({0, -1, 0}); // the whole of it
    EXPECT_EQ(Draw().At(8, 12), BLACK);
    // The skin goes first, while the mesh that it draws still exists.
    DestroyNow(skin->object);
}
