#pragma once
// Searches in the warehouse of models: the public one over HTTP, one's own through the desktop.
// What came once stays for the whole run, so that nothing is asked twice. It shows nothing itself.
//
//     auto found = WarehouseData::GetSearchResult("chair", false);
//     found->QueryNextPage(show_them, hide_the_wait_icon);
//
// Main thread.

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/frame/Task.h"
#include "wire/KBase.h"

struct WarehouseData {
    struct WarehouseModel { // what a search has found
        std::string name, author, thumbnail_url, model_url;
        int64_t model_size = 0; // bytes; 0 or less: unknown
        std::vector<uint8_t> thumbnail_data;
        std::function<void()> thumbnail_ready_callback; // once, when the thumbnail has come
    };
    using Model = std::shared_ptr<WarehouseModel>;

    // ── As they travel ──
    struct SResult {
        std::string name, author;
        int64_t size = 0;
        std::string t, s; // the addresses of the thumbnail and of the model
    };
    struct SResults {
        int64_t id = 0;                   // of the request, where the desktop answers
        std::optional<std::string> error; // also an empty one
        std::vector<SResult> results;
        std::string data; // a thumbnail from the desktop, in Base64
    };
    using Reply = std::shared_ptr<SResults>;
    struct KPrivateWarehouse : KBase {
        std::string cmd = "private_warehouse";
        int64_t id = 0;
        int page = 0;
        std::string thumb_url; // empty: a page is asked for
    };

    class SearchResult : public std::enable_shared_from_this<SearchResult> {
    public:
        virtual ~SearchResult() = default;
        // Unless a page is on its way. One of the two is called when it has come, or failed.
        void QueryNextPage(std::function<void()> callback, std::function<void()> cancel_wait_icon);
        bool IsWaiting() const { return got_pages < requested_pages; }
        bool WasAsked() const { return requested_pages > 0; }
        const std::vector<Model>& Models() const { return models; }
        // Why the last page didn't come; none: it did, or is on its way.
        const std::optional<std::string>& Failure() const { return failure; }

    protected:
        virtual engine::Task _Fetch(int page, Reply results) = 0;
        virtual engine::Task _FetchThumb(Model model) = 0; // leaves it without one if that fails

    private:
        using This = std::shared_ptr<SearchResult>;
        struct MultiDownloads { // shared by the downloaders of one page
            size_t current, stop;
        };
        static engine::Task _FetchNextPage(This search, std::function<void()> callback,
                                           std::function<void()> cancel_wait_icon);
        static engine::Task _FetchThumbnails(This search, std::shared_ptr<MultiDownloads> next);

        int requested_pages = 0, got_pages = 0; // they differ by the one that is on its way
        std::vector<Model> models;
        std::optional<std::string> failure;
    };

    static std::shared_ptr<SearchResult> GetSearchResult(const std::string& search,
                                                         bool private_models);
    // Lines of suggestions for what was typed, or why there are none: at once if they are known.
    static void QuerySuggestions(const std::string& key,
                                 std::function<void(bool error, const std::string& text)> callback);
    static void CommandReply(const std::string& json); // the desktop's answer to KPrivateWarehouse
};
BOOST_DESCRIBE_STRUCT(WarehouseData::SResult, (), (name, author, size, t, s))
BOOST_DESCRIBE_STRUCT(WarehouseData::SResults, (), (id, error, results, data))
BOOST_DESCRIBE_STRUCT(WarehouseData::KPrivateWarehouse, (KBase), (cmd, id, page, thumb_url))
