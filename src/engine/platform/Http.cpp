// HTTP by libcurl.

#include <curl/curl.h>

#include "engine/frame/Drive.h"
#include "engine/frame/Frame.h"
#include "engine/frame/Steps.h"
#include "engine/frame/Threads.h"
#include "engine/platform/Net.h"

namespace engine {

namespace {

// Every end of the program breaks off what began before it.
std::atomic<int> ends = 0;

// What one request shares with curl's callbacks, which get its address as `user`. It lives on the
// stack of Perform, and the callbacks run within curl_easy_perform on the same thread, so the
// fields need no lock.
struct Exchange {
    HttpReply reply;
    std::string status_line;
    size_t longest = 0;
    bool too_long = false;
    std::exception_ptr failure;
    // Compared with `ends` later: a difference means that the program came to an end after this
    // request began.
    int began = ends;
    const std::atomic<bool>* given_up = nullptr; // none: nobody will
};

size_t TakeBody(char* bytes, size_t, size_t count, void* user)
{
    auto& exchange = *static_cast<Exchange*>(user);
    try {
        auto& body = exchange.reply.body;
        // The body grows only after this check, so it can't exceed `longest` and the subtraction
        // can't wrap. With a limit of 100 and 90 bytes held, 10 more fit and 11 don't.
        exchange.too_long = count > exchange.longest - body.size();
        if (exchange.too_long)
            return CURL_WRITEFUNC_ERROR;
        body.insert(body.end(), bytes, bytes + count);
        return count;
    } catch (...) {
        // No exception may pass through curl's C code, so it is kept here and Perform throws it
        // again.
        exchange.failure = std::current_exception();
        return CURL_WRITEFUNC_ERROR;
    }
}

size_t TakeHeader(char* bytes, size_t, size_t count, void* user)
{
    auto& exchange = *static_cast<Exchange*>(user);
    std::string_view line(bytes, count);
    // Each answer in a chain of redirects begins with such a line, so the last one decides what
    // `status_line` and the body hold.
    if (line.starts_with("HTTP/") && count < 1000) {
        exchange.reply.body.clear(); // of the answer that sent us here
        exchange.status_line = line.substr(0, line.find_last_not_of("\r\n ") + 1);
    }
    return count;
}

// curl breaks the transfer off when this returns anything but 0: here, when the program has ended
// since or whoever waited has given up.
int MayGoOn(void* user, curl_off_t, curl_off_t, curl_off_t, curl_off_t)
{
    const auto& exchange = *static_cast<Exchange*>(user);
    return exchange.began != ends || (exchange.given_up && *exchange.given_up);
}

struct Closer {
    void operator()(CURL* curl) const { curl_easy_cleanup(curl); }
    void operator()(curl_slist* list) const { curl_slist_free_all(list); }
};

Threads& Transfers() // of the main thread
{
    // Deliberately not deleted, so no destructor runs for it among the statics at exit.
    static auto* transfers = new Threads;
    return *transfers;
}

// The count must rise before the join: it is what makes running transfers break off. The other way
// round, JoinAll would wait for answers or timeouts.
const bool HOOKED = AddHook(Hook::Threads, [] {
    ++ends;
    Transfers().JoinAll();
});

// Blocks the calling thread until the answer is there. Trouble in setting up throws; trouble on
// the way comes back in `error` with status 0.
HttpReply Perform(const HttpRequest& request, double at_most,
                  const std::atomic<bool>* given_up = nullptr)
{
    // A static is initialised once, even when several threads come here first, and before a handle
    // is made.
    static const CURLcode started = curl_global_init(CURL_GLOBAL_DEFAULT);
    std::unique_ptr<CURL, Closer> curl(started == CURLE_OK ? curl_easy_init() : nullptr);
    if (!curl)
        throw std::runtime_error("HTTP doesn't start");
    Exchange exchange{.longest = request.longest_answer, .given_up = given_up};
    auto set = [&](CURLoption option, auto value) {
        if (auto error = curl_easy_setopt(curl.get(), option, value))
            throw std::runtime_error(std::string("HTTP: ") + curl_easy_strerror(error));
    };
    set(CURLOPT_URL, request.url.c_str());
    set(CURLOPT_PROTOCOLS_STR, "http,https"); // never a file of this machine
    set(CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
    set(CURLOPT_FOLLOWLOCATION, 1L);
    set(CURLOPT_MAXREDIRS, 10L);
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_QUICK_EXIT, 1L); // whoever gives up doesn't wait for the look-up of a name
    set(CURLOPT_ACCEPT_ENCODING, "");
    set(CURLOPT_TIMEOUT_MS, static_cast<long>(std::clamp(at_most, 0.001, 1e6) * 1000));
    set(CURLOPT_WRITEFUNCTION, TakeBody);
    set(CURLOPT_WRITEDATA, &exchange);
    set(CURLOPT_HEADERFUNCTION, TakeHeader);
    set(CURLOPT_HEADERDATA, &exchange);
    set(CURLOPT_XFERINFOFUNCTION, MayGoOn);
    set(CURLOPT_XFERINFODATA, &exchange);
    set(CURLOPT_NOPROGRESS, 0L);
    // curl doesn't copy the body, so `request` has to live until the transfer is over. The size is
    // given because a body may hold zero bytes.
    if (request.post) {
        set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.post->size()));
        set(CURLOPT_POSTFIELDS, request.post->data());
    }
    std::unique_ptr<curl_slist, Closer> headers;
    auto add = [&](const std::string& line) {
        // On failure the result is null and the old list still exists, so `headers` lets go only
        // afterwards. Calling reset without release would free the list that `longer` continues.
        auto longer = curl_slist_append(headers.get(), line.c_str());
        if (!longer)
            throw std::bad_alloc();
        headers.release();
        headers.reset(longer);
    };
    // A name with a colon and nothing behind it takes curl's own header out.
    add("Expect:");       // not every server answers that question
    add("Content-Type:"); // or every body would be called a form
    for (const auto& [name, value] : request.headers) {
        // A line break in a value would start another header. The length of 3 is spelled out
        // because the zero byte would otherwise end the set.
        if ((name + value).find_first_of(std::string_view("\r\n\0", 3)) != std::string::npos)
            throw std::invalid_argument("an HTTP header can't hold a line break");
        // curl leaves out "Name:" without a value; written as "Name;" it is sent with an empty
        // one.
        add(value.empty() ? name + ";" : name + ": " + value);
    }
    set(CURLOPT_HTTPHEADER, headers.get());

    CURLcode result;
    {
        inner::Away away;
        result = curl_easy_perform(curl.get());
    }
    // Looked at before `result`, which would only speak of a failed write.
    if (exchange.failure)
        std::rethrow_exception(exchange.failure);
    auto& reply = exchange.reply;
    long status = 0;
    curl_easy_getinfo(curl.get(), CURLINFO_RESPONSE_CODE, &status);
    reply.status = static_cast<int>(status);
    if (result != CURLE_OK) {
        reply.error = exchange.too_long ? "the answer is too long" : curl_easy_strerror(result);
        reply.status = 0; // what came is no whole answer
        // An answer from 400 on, in contrast, keeps its status and its body, and `error` gets a
        // line such as "HTTP/1.1 404 Not Found".
        reply.body.clear();
    } else if (status >= 400)
        reply.error = exchange.status_line;
    // `reply` is a reference into `exchange`, so without the move the whole body would be copied.
    return std::move(reply);
}

} // namespace

HttpReply Fetch(const HttpRequest& request, double at_most)
{
    return Perform(request, at_most);
}

// Runs Perform on a thread of its own while the main thread checks for the result. `reply` is
// written only by the function given to Until, not by the thread, and must live as long as that is
// asked.
Awaitable Transfer(HttpRequest request, HttpReply& reply, double at_most)
{
    inner::RequireMainThread("Transfer");
    // Shared, because either side may be gone before the other: the thread after a timeout, or the
    // one who waits.
    auto done = std::make_shared<std::atomic<bool>>(false);
    auto given_up = std::make_shared<std::atomic<bool>>(false);
    auto fetched = std::make_shared<HttpReply>();
    Transfers().Start("http", [=, request = std::move(request)] {
        try {
            *fetched = Perform(request, at_most, given_up.get());
        } catch (const std::exception& error) {
            // The failure reaches the one who awaits as the reply's error.
            fetched->error = error.what();
        }
        *done = true;
    });
    // A guard without an object: its deleter runs when the last copy goes, even for a null
    // pointer. The function below holds a copy, so `given_up` is set as soon as the waiting is
    // over or dropped, and MayGoOn stops the transfer.
    const std::shared_ptr<void> waiting(nullptr, [given_up](void*) { *given_up = true; });
    // While frames are driven one by one, the program's time runs ahead of the thread's.
    return Until([done, fetched, waiting, &reply, end = Clock::FrameTime() + at_most] {
        // `fetched` belongs to the thread until `done` is set, so it mustn't be touched before.
        if (*done)
            reply = std::move(*fetched);
        else if (Clock::FrameTime() >= end)
            reply = {.error = "no answer came in time"};
        else
            return false;
        return true;
    });
}

// Works byte by byte, so a letter of two bytes becomes two escapes: "a b&é" gives "a+b%26%C3%A9".
std::string FormEncoded(std::string_view text)
{
    constexpr std::string_view PLAIN =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_.*";
    std::string encoded;
    for (char letter : text)
        if (PLAIN.find(letter) != std::string_view::npos)
            encoded += letter;
        else if (letter == ' ')
            encoded += '+';
        else {
            encoded += '%';
            // The cast keeps bytes from 0x80 on from giving a negative index where char is signed.
            encoded += "0123456789ABCDEF"[static_cast<uint8_t>(letter) >> 4];
            encoded += "0123456789ABCDEF"[letter & 15];
        }
    return encoded;
}

} // namespace engine
