// The browser for pictures: folders on the left, the content of one on the right.

#include "files/FileOpenDialog.h"
#include "content/vrui/Parts.h"

using namespace engine;
using namespace parts;

namespace {

constexpr float ICON = 44, ICON_ROOM = GAP + ICON + 18;

Ref<RectTransform> AddShape(Ref<RectTransform> icon, Vector2 size, Vector2 from_middle, Color color,
                            float radius)
{
    auto shape = InMiddle(AddRect(icon, "Shape"), size, from_middle);
    auto panel = shape->object->Add<RoundedPanel>();
    panel->color = color;
    panel->radius = radius;
    panel->raycast_target = false;
    return shape;
}

Ref<RectTransform> AddIcon(Ref<ListLine> line)
{
    auto icon = AddRect(line->transform.As<RectTransform>(), "Icon");
    icon->SetAnchors({0, 0.5f}, {0, 0.5f});
    icon->SetOffsets({GAP, -ICON / 2}, {GAP + ICON, ICON / 2});
    Fill(line->words->transform.As<RectTransform>(), ICON_ROOM, 0, GAP, 0);
    return icon;
}

void AddFolderIcon(Ref<ListLine> line)
{
    constexpr Color BACK{0.82f, 0.58f, 0.12f, 1}, FRONT{0.96f, 0.74f, 0.25f, 1};
    auto icon = AddIcon(line);
    AddShape(icon, {20, 14}, {-11, 13}, BACK, 4);
    AddShape(icon, {ICON, 30}, {0, -2}, FRONT, 5);
}

void AddPictureIcon(Ref<ListLine> line) // a hill under the sun
{
    constexpr Color SKY{0.45f, 0.7f, 0.95f, 1}, SUN{1, 0.9f, 0.35f, 1}, HILL{0.2f, 0.55f, 0.3f, 1};
    auto icon = AddIcon(line);
    AddShape(icon, {ICON, 36}, {0, 0}, TEXT, 4);
    AddShape(icon, {ICON - 6, 30}, {0, 0}, SKY, 2);
    AddShape(icon, {10, 10}, {9, 6}, SUN, 5);
    AddShape(icon, {ICON - 6, 11}, {0, -9.5f}, HILL, 2);
}

Ref<SceneObject> AddAdvice(Ref<RectTransform> column, std::string name, std::string text)
{
    auto advice = AddText(column, std::move(name), std::move(text), TEXT_SIZE, Align::MiddleCenter,
                          QUIET_TEXT);
    Fill(advice->transform.As<RectTransform>(), MARGIN, 0, MARGIN, 0);
    advice->raycast_target = false;
    advice->object->SetActive(false);
    return advice->object;
}

} // namespace

ENGINE_TEMPLATE("Dialogs/FileOpenDialog", [](SceneObject& root) {
    constexpr float WIDTH = 1500, HEIGHT = 1000, FOLDERS = 0.38f;
    auto panel = BeginDialog(root, {WIDTH, HEIGHT});
    auto title = AddTitleBar(panel, "Files");
    AddCloseButton(title);
    auto page = Page(panel);
    auto dialog = root.Add<FileOpenDialog>();
    dialog->titleText = title.text;

    auto left = AddRect(page, "Folders"), right = AddRect(page, "Files");
    left->SetAnchors({0, 0}, {FOLDERS, 1});
    left->SetOffsets({0, 0}, {-GAP / 2, 0});
    right->SetAnchors({FOLDERS, 0}, {1, 1});
    right->SetOffsets({GAP / 2, 0}, {0, 0});

    dialog->buttonHeight = BUTTON_HEIGHT + BETWEEN_ROWS;
    dialog->extraButtons = AtTop(AddRect(left, "Extra Buttons"), 0, BUTTON_HEIGHT);
    dialog->extraButtonSample = AddButton(dialog->extraButtons, "Extra Button", "");
    dialog->extraButtonSample->object->SetActive(false);

    auto folders = AddScrollList(left, "Tree");
    dialog->directoriesBelow = folders.view->transform.As<RectTransform>();
    dialog->directories = folders.lines;
    dialog->directoryLine = AddListLine(folders, "Folder");
    AddFolderIcon(dialog->directoryLine);

    auto files = AddScrollList(right, "Entries");
    dialog->filesView = files.view;
    dialog->files = files.lines;
    dialog->folderLine = AddListLine(files, "Folder");
    AddFolderIcon(dialog->folderLine);
    dialog->pictureLine = AddListLine(files, "Picture");
    AddPictureIcon(dialog->pictureLine);

    auto wait = InMiddle(AddRect(right, "Wait"), {120, 120});
    auto sign = AddText(wait, "Sign", "↻", 110, Align::MiddleCenter, MAIN);
    sign->raycast_target = false;
    wait->object->Add<WaitIconRotation>();
    dialog->waitIcon = wait->object;
    dialog->notConnectedToSketchup =
        AddAdvice(right, "Not Connected",
                  "Connect your desktop computer to choose one of its pictures here.");
    dialog->enableMeInSketchup =
        AddAdvice(right, "Not Enabled",
                  "Your desktop doesn't show its files yet.\n\nAllow it in the settings of the "
                  "Quorvane extension there, then open this window again.");
    dialog->noPictures = AddAdvice(right, "No Pictures", "There are no pictures in this folder.");
})
static const bool FILE_BROWSER = AddDialog("Dialogs/FileOpenDialog");
