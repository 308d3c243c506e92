#pragma once
// The name above a person's head, and whether the microphone is on. A dialog draws it into a
// texture that this object shows. Main thread.

#include "engine/gpu/Mesh.h"
#include "engine/ui/Text.h"
#include "vrui/Dialog.h"

class HeadSetUserName : public engine::Component {
public:
    // ── Set in the template ──
    engine::Ref<Dialog> dialogPrefab; // with a text, and parts named "Micro On" and "Micro Off"
    engine::Ref<engine::Shader> unlitUserNameShader;
    engine::Vector2 picture_size{512, 128}; // pixels

    // `flags` as in MultiPlayer::PlayerSettings.
    void SetUserName(const std::string& username, int flags);
    void OnDestroyed() override;

private:
    void MakeDialog();
    void FitName();

    engine::Owned<engine::SceneObject> username_dialog;
    engine::Ref<engine::Text> username_text;
    engine::Ref<engine::SceneObject> micro_on, micro_off;
    engine::Owned<engine::Material> username_material;
    engine::Owned<engine::RenderTexture> username_rendertexture;
    std::string current_text;
    int current_flags = 0;
};
BOOST_DESCRIBE_STRUCT(HeadSetUserName, (engine::Component),
                      (dialogPrefab, unlitUserNameShader, picture_size))
