/*
 * Fetches pages of search results, their thumbnails and suggestions in coroutines, and keeps what
 * came in `known`. QueryNextPage starts _FetchNextPage, which gets a page through the virtual
 * _Fetch, appends its models and then starts the thumbnail downloaders. The public kind of search
 * asks a server over HTTP. The private kind sends a numbered command to the desktop and waits
 * until CommandReply has filled in the reply that is registered under that number.
 */
#include "cloud/WarehouseData.h"

#include <map>

#include "core/RunState.h"
#include "core/SceneLoader.h"
#include "core/Timed.h"
#include "engine/frame/Log.h"
#include "engine/platform/Net.h"
#include "engine/platform/Numbers.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/Text.h"
#include "link/NetworkConn.h"

using namespace engine;

namespace {

using Model = WarehouseData::Model;
using Reply = WarehouseData::Reply;
using SearchResult = WarehouseData::SearchResult;

constexpr double LONGEST_WAIT = 30; // seconds
constexpr size_t LONGEST_ANSWER = 10'000'000;

struct Known {
    std::map<std::string, std::string> suggestions{{"", ""}};
    std::map<std::string, std::shared_ptr<SearchResult>> searches;
    std::map<int64_t, Reply> page_replies; // that the desktop owes
    int64_t next_id = 1;
};
RunState<Known> known;

HttpRequest Ask(const char* what, const std::string& url)
{
    Log::Info(std::string("GET ") + what + ": " + url);
    return {.url = url, .longest_answer = LONGEST_ANSWER};
}
// `reply` must live until it ends.
Task FromServer(std::string path, HttpReply* reply)
{
    const std::string server = Settings::Get("warehouse_server");
    if (server.empty()) { // else some machine nearby with the path's name would be asked
        reply->error = "no warehouse is set up";
        co_return;
    }
    // The path is joined on as it is, so the setting has to end in its own slash. The request is a
    // local of the coroutine and so outlasts the transfer that uses it.
    const HttpRequest request = Ask("URL", server + path);
    co_await Transfer(request, *reply, LONGEST_WAIT);
}
// A view into the reply's body: it must not be used once the reply is gone or its body moved away.
std::string_view TextOf(const HttpReply& reply)
{
    return {reinterpret_cast<const char*>(reply.body.data()), reply.body.size()};
}

// The data is in place before the callback runs. The callback is taken out of the model first, so
// it can't run twice, and it may set a new one itself.
void SetThumbnail(const Model& model, std::vector<uint8_t> data)
{
    model->thumbnail_data = std::move(data);
    if (auto ready = std::exchange(model->thumbnail_ready_callback, nullptr))
        ready();
}

// ── The public warehouse ──

class PublicSearchResult : public SearchResult {
public:
    explicit PublicSearchResult(std::string search) : search_string(std::move(search)) {}

protected:
    Task _Fetch(int page, Reply results) override
    {
        const int64_t version = SceneLoader::Get<NetworkConn>()->sketchup_version;
        const std::string path = "search?q=" + FormEncoded(search_string) +
                                 "&page=" + std::to_string(page) +
                                 "&version=" + std::to_string(version);
        HttpReply reply;
        co_await FromServer(path, &reply);
        if (!reply.error.empty())
            results->error = reply.error;
        else
            try {
                // Fills the results in place, so an error that the server reports in its JSON
                // reaches _FetchNextPage the same way as one set here. After an exception they may
                // be half filled, but with an error set nobody reads the rest.
                FromJson(TextOf(reply), *results);
            } catch (const BadRecord& bad) {
                results->error = bad.what();
            }
    }
    Task _FetchThumb(Model model) override
    {
        const HttpRequest request = Ask("Thumbnail URL", model->thumbnail_url);
        HttpReply reply;
        co_await Transfer(request, reply, LONGEST_WAIT);
        if (reply.error.empty())
            SetThumbnail(model, std::move(reply.body));
    }

private:
    std::string search_string;
};

// Only an answer is remembered; after a failure the same key is asked for again. The key is taken
// by value because the coroutine outlives the call that started it.
Task FetchSuggestions(std::string key, std::function<void(bool, const std::string&)> callback)
{
    const std::string path = "suggestions?q=" + FormEncoded(key);
    HttpReply reply;
    co_await FromServer(path, &reply);
    if (!reply.error.empty()) {
        callback(true, reply.error);
        co_return;
    }
    const std::string text(TextOf(reply));
    known->suggestions[key] = text;
    callback(false, text);
}

// ── One's own, behind the desktop ──

class PrivateSearchResult : public SearchResult {
protected:
    Task _Fetch(int page, Reply results) override
    {
        auto op = NewRecord<WarehouseData::KPrivateWarehouse>();
        op->page = page;
        co_await IssuePrivateWarehouseCommand(op, results);
    }
    Task _FetchThumb(Model model) override
    {
        auto op = NewRecord<WarehouseData::KPrivateWarehouse>();
        op->thumb_url = model->thumbnail_url;
        const auto results = std::make_shared<WarehouseData::SResults>();
        co_await IssuePrivateWarehouseCommand(op, results);
        if (results->data.empty())
            co_return;
        if (auto data = FromBase64(results->data))
            SetThumbnail(model, std::move(*data));
        else
            Log::Warning("a thumbnail from the desktop is no Base64");
    }

private:
    using Op = std::shared_ptr<WarehouseData::KPrivateWarehouse>;
    // Sends the command and waits until `results` has been overwritten. Numbers count up from 1,
    // so none equals WAITING: for command 7, CommandReply moves in a reply whose id is 7, and the
    // change from -1 to 7 ends the wait. On failure only the error is set.
    static Task IssuePrivateWarehouseCommand(Op op, Reply results)
    {
        constexpr int64_t WAITING = -1;
        const int64_t id = op->id = known->next_id++;
        results->id = WAITING;
        // Registered before sending, so that an answer finds its place however soon it comes.
        known->page_replies[id] = results;
        Log::Info(">>> " + op->cmd + " " + std::to_string(id) + " " + std::to_string(op->page) +
                  " " + op->thumb_url);
        if (!SceneLoader::Get<NetworkConn>()->ExecuteDirectOperation(op)) {
            known->page_replies.erase(id);
            results->error = "not connected to SketchUp";
            co_return;
        }
        auto answered = [results] { return results->id != WAITING; };
        const bool in_time = co_await Until(answered, LONGEST_WAIT);
        Log::Info("<<< " + std::to_string(id));
        // Also after a timeout: CommandReply then finds no entry for a late answer and drops it.
        known->page_replies.erase(id);
        if (!in_time)
            results->error = "timeout";
    }
};

} // namespace

void WarehouseData::CommandReply(const std::string& json)
{
    SResults reply;
    FromJson(json, reply);
    Log::Info("CommandReply: " + std::to_string(reply.id) + " " + reply.error.value_or("") + " " +
              std::to_string(reply.results.size()));
    const auto waiting = known->page_replies.find(reply.id);
    // Overwrites the object that the waiting coroutine holds, not the pointer in the map, or the
    // coroutine would never see the answer. The coroutine removes the entry itself.
    if (waiting != known->page_replies.end())
        *waiting->second = std::move(reply);
}

// ── Both ──

std::shared_ptr<SearchResult> WarehouseData::GetSearchResult(const std::string& search,
                                                             bool private_models)
{
    auto& result = known->searches[search];
    if (!result && private_models)
        result = std::make_shared<PrivateSearchResult>();
    else if (!result)
        result = std::make_shared<PublicSearchResult>(search);
    return result;
}

// For a known key the callback runs before this returns, so the caller must be ready for it by
// then.
void WarehouseData::QuerySuggestions(const std::string& key,
                                     std::function<void(bool, const std::string&)> callback)
{
    const auto found = known->suggestions.find(key);
    if (found != known->suggestions.end())
        callback(false, found->second);
    else
        SceneLoader::StartCustomCoroutine(FetchSuggestions(key, std::move(callback)));
}

void SearchResult::QueryNextPage(std::function<void()> callback,
                                 std::function<void()> cancel_wait_icon)
{
    if (IsWaiting())
        return;
    // Counted at once, not when the coroutine gets to run, so that IsWaiting already turns a
    // second call away. Such a call gets neither callback. The search must be owned by a
    // shared_ptr, as the coroutine keeps it alive through shared_from_this.
    ++requested_pages;
    failure.reset();
    SceneLoader::StartCustomCoroutine(
        _FetchNextPage(shared_from_this(), std::move(callback), std::move(cancel_wait_icon)));
}

Task SearchResult::_FetchNextPage(This search, std::function<void()> callback,
                                  std::function<void()> cancel_wait_icon)
{
    constexpr int THUMBNAILS_AT_ONCE = 3;
    // Keeps even an immediate failure, such as no server being set up, from calling back inside
    // QueryNextPage.
    co_await NextFrame();
    const auto results = std::make_shared<SResults>();
    co_await search->_Fetch(search->got_pages, results);
    if (results->error) {
        // Takes the request back, so that the next query asks for the same page again. Done before
        // cancel_wait_icon, which may already ask.
        search->requested_pages = search->got_pages;
        search->failure = results->error;
        Log::Warning("the warehouse doesn't answer: " + *results->error);
        cancel_wait_icon();
        co_return;
    }
    const auto next = std::make_shared<MultiDownloads>();
    // The range of models that this page adds: 12 hits after 12 earlier models give 12 up to 24. A
    // page without hits gives an empty range, and the downloaders end at once.
    next->current = search->models.size();
    for (const SResult& hit : results->results)
        search->models.push_back(std::make_shared<WarehouseModel>(
            WarehouseModel{hit.name, hit.author, hit.t, hit.s, hit.size, {}, {}}));
    next->stop = search->models.size();
    ++search->got_pages;
    // Before the downloads start, so that the callback can set each model's
    // thumbnail_ready_callback in time. The page is already counted, so it may also query the next
    // one.
    callback();
    for (int i = 0; i < THUMBNAILS_AT_ONCE; ++i)
        SceneLoader::StartCustomCoroutine(_FetchThumbnails(search, next));
}

Task SearchResult::_FetchThumbnails(This search, std::shared_ptr<MultiDownloads> next)
{
    while (next->current < next->stop) {
        // The index moves on before the coroutine can pause, so no two downloaders take the same
        // model. The model is held by its own pointer, since a further page may move the vector's
        // content meanwhile.
        const Model model = search->models.at(next->current++);
        if (!model->thumbnail_url.empty())
            co_await search->_FetchThumb(model);
    }
}
