#include "painting/MaterialsDialog.h"

#include "link/NetworkConn.h"
#include "painting/EditMaterialDialog.h"
#include "painting/LocalFilesSkmReader.h"
#include "painting/RemoteSkmReader.h"

using namespace engine;

ENGINE_COMPONENT(MaterialsDialog)

namespace {

Ref<MaterialsDialog> Open()
{
    return PopupDialogsContainer::GetDialog<MaterialsDialog>();
}

} // namespace

Ref<MaterialBaseContent> MaterialsDialog::ShownPage()
{
    const auto dialog = Open();
    if (!dialog)
        return {};
    return dialog->active_page > 0 ? Ref<MaterialBaseContent>(dialog->skmSquaresContent)
                                   : Ref<MaterialBaseContent>(dialog->spheresContent);
}

void MaterialsDialog::UpdateAllMaterials()
{
    if (const auto dialog = Open())
        dialog->spheresContent->UpdateMatList();
}
void MaterialsDialog::UpdateCurrentMaterial()
{
    if (const auto page = ShownPage())
        page->UpdateCurrentMaterial();
}

// ── Pages ──

void MaterialsDialog::OnStart()
{
    if (SceneLoader::Get<NetworkConn>()->RealLocalConnection())
        skm_reader = std::make_shared<LocalFilesSkmReader>();
    else
        skm_reader = std::make_shared<RemoteSkmReader>();
    mainSkmPanel->SetActive(false);
    buttonHome->interactable = false;
    choosePageDropdown->on_changed.Add(
        [dialog = Ref(this)](int page) { dialog->ChoosePage(page); });
    buttonHome->on_click.Add([dialog = Ref(this)] { dialog->DoClickHome(); });
    ListenToTab();
    ShowOrHideTabEditButton();
    StartTask(Ref<Component>(this), PopulateChoosePage(this));
}

Task MaterialsDialog::PopulateChoosePage(Ref<MaterialsDialog> dialog)
{
    dialog->choosePageDropdown->interactable = false;
    const std::shared_ptr<ISkmReader> reader = dialog->skm_reader;
    Task names_are_known = reader->LoadAndWaitDirectoryNames();
    co_await std::move(names_are_known);
    auto& options = dialog->choosePageDropdown->options;
    options.resize(1);
    for (const std::string& name : reader->GetSkmDirNames())
        options.push_back(name);
    dialog->scrolled.resize(options.size());
    dialog->choosePageDropdown->interactable = true;
}

Ref<RectTransform> MaterialsDialog::Content() const
{
    return (active_page > 0 ? skmSquaresContent->transform : spheresContent->transform)
        .As<RectTransform>();
}

void MaterialsDialog::ChoosePage(int page)
{
    scrolled.at(size_t(active_page)) = Content()->OffsetMax().y;
    active_page = page;
    buttonHome->interactable = page > 0;
    if (page > 0)
        skmSquaresContent->Show(skm_reader, skm_reader->GetSkmFiles(page - 1));
    mainHomePanel->SetActive(page == 0);
    mainSkmPanel->SetActive(page > 0);
    const auto content = Content();
    const Vector2 way{0, scrolled.at(size_t(page)) - content->OffsetMax().y};
    content->SetOffsets(content->OffsetMin() + way, content->OffsetMax() + way);
}
