#include "vrui/ConsoleViewer.h"

#include <mutex>

#include "core/SceneLoader.h"
#include "vrui/Dialog.h"

using namespace engine;

ENGINE_COMPONENT(ConsoleViewer)

struct ConsoleViewer::Inbox {
    std::mutex lock;
    std::vector<LogLine> lines;
};

void ConsoleViewer::OnCreated()
{
    auto inbox = std::make_shared<Inbox>();
    listening = Log::Listen([console = Ref(this), inbox](const LogLine& line) {
        if (inner::OnMainThread()) {
            if (console)
                console->HandleLog(line.level, line.text);
            return;
        }
        std::lock_guard hold(inbox->lock);
        inbox->lines.push_back({line.level, line.text, {}});
        if (inbox->lines.size() > 1)
            return; // somebody has posted already
        SceneLoader::OneShotEvent([console, inbox] {
            std::unique_lock take(inbox->lock);
            auto lines = std::exchange(inbox->lines, {});
            take.unlock();
            if (console)
                console->HandleAll(std::move(lines));
        });
    });
}

void ConsoleViewer::OnDestroyed()
{
    Log::Unlisten(listening);
}

static int MostLines(const RectTransform& viewport, const RectTransform& line)
{
    return std::max(1, int(std::ceil(viewport.Area().height / line.Area().height)));
}

// Of a flood only what will show becomes lines.
void ConsoleViewer::HandleAll(std::vector<LogLine> lines)
{
    const int most = MostLines(*transform->Find("Viewport").As<RectTransform>(),
                               *transform->Find("Item Prefab").As<RectTransform>());
    const int skipped = std::max(0, int(lines.size()) - most);
    total_entries += skipped;
    for (size_t i = size_t(skipped); i < lines.size(); ++i)
        HandleLog(lines[i].level, lines[i].text);
}

// Line breaks and endless texts would run over the other lines.
static std::string AsOneLine(std::string text)
{
    constexpr size_t LONGEST = 400;
    if (text.size() > LONGEST) {
        size_t end = LONGEST;
        while (end > 0 && (uint8_t(text[end]) & 0xc0) == 0x80)
            --end;
        text.resize(end);
    }
    for (char& c : text)
        if (uint8_t(c) < 32)
            c = ' ';
    return text;
}

void ConsoleViewer::HandleLog(LogLevel type, const std::string& text)
{
    if (std::exchange(building, true))
        return; // what making a line logs would make the next line, without end
    Guarded([&] {
        Line& line = NextLine();
        line.background->SetEnabled(total_entries % 2 == 1);
        ++total_entries;
        line.icon->texture = type == LogLevel::Info      ? logSprite
                             : type == LogLevel::Warning ? warningSprite
                                                         : errorSprite;
        line.text->text = AsOneLine(text);
        line.place->object->SetActive(true);
        Redraw();
    });
    building = false;
}

// The oldest line becomes the newest when the window is full.
ConsoleViewer::Line& ConsoleViewer::NextLine()
{
    const Ref<RectTransform> viewport = transform->Find("Viewport").As<RectTransform>();
    const Ref<Transform> source = transform->Find("Item Prefab");
    const int most = MostLines(*viewport, *source.As<RectTransform>());
    while (int(items.size()) > most) {
        Destroy(items.front().place->object);
        items.pop_front();
    }
    if (int(items.size()) == most) {
        items.push_back(items.front());
        items.pop_front();
        return items.back();
    }
    auto made = Instantiate(source->object, viewport);
    items.push_back({made->transform.As<RectTransform>(), made->Get<Picture>(),
                     made->transform->Find("Image")->object->Get<Picture>(),
                     made->transform->Find("Text")->object->Get<Text>()});
    return items.back();
}

void ConsoleViewer::Redraw()
{
    if (!std::exchange(redrawing, true))
        Controller::AfterControllersUpdate([console = Ref(this)](const Controllers&) {
            if (!console)
                return;
            console->redrawing = false;
            console->Arrange();
        });
    object->Get<Dialog>()->ScheduleRendering(); // runs after the one above
}

void ConsoleViewer::Arrange()
{
    if (items.empty())
        return;
    const float room = transform->Find("Viewport").As<RectTransform>()->Area().height;
    const float height = items.front().place->Area().height;
    // A short list begins just below the top, a full one ends at the bottom.
    float top = std::max(room - height / 4, height * float(items.size()));
    for (const Line& line : items) {
        const float left = line.place->OffsetMin().x, right = line.place->OffsetMax().x;
        line.place->SetOffsets({left, top - height}, {right, top});
        top -= height;
    }
}
