#include "core/SentryRecords.h"

#include <algorithm>
#include <stdexcept>

#include "engine/frame/Log.h"
#include "engine/platform/Numbers.h"

namespace Sentry {

Dsn::Dsn(const std::string& dsn)
{
    if (dsn.empty())
        throw std::invalid_argument("invalid argument - DSN cannot be empty");
    const auto unprintable = [](unsigned char c) { return c <= ' ' || c == 0x7F; };
    const size_t colon = dsn.find("://");
    if (colon == dsn.npos || std::any_of(dsn.begin(), dsn.end(), unprintable))
        throw std::invalid_argument("Invalid DSN: not an address.");
    const std::string scheme = dsn.substr(0, colon + 3);
    if (scheme != "http://" && scheme != "https://")
        throw std::invalid_argument("Invalid DSN: neither http nor https.");

    const std::string rest = dsn.substr(scheme.size());
    const std::string authority = rest.substr(0, rest.find('/'));
    const std::string path = rest.substr(authority.size());
    const size_t at = authority.rfind('@');
    const std::string keys = at == authority.npos ? "" : authority.substr(0, at);
    const std::string host = authority.substr(at + 1); // npos + 1 is the whole
    publicKey = keys.substr(0, keys.find(':'));
    if (publicKey.empty())
        throw std::invalid_argument("Invalid DSN: No public key provided.");
    if (publicKey.size() < keys.size()) {
        secretKey = keys.substr(publicKey.size() + 1);
        secretKey.erase(std::min(secretKey.find(':'), secretKey.size()));
    }
    if (host.empty())
        throw std::invalid_argument("Invalid DSN: No host.");

    const size_t slash = path.rfind('/');
    const std::string project = slash == path.npos ? "" : path.substr(slash + 1);
    if (project.empty())
        throw std::invalid_argument("Invalid DSN: A Project Id is required.");
    callUri = scheme + host + path.substr(0, slash) + "/api/" + project + "/store/";
}

namespace {

// False: the line has no place in the form that it should have.
bool ReadPlace(std::string_view place, StackTraceSpec& frame)
{
    const size_t colon = place.rfind(':');
    frame.filename = place.substr(0, colon);
    if (colon == place.npos)
        return true;
    const auto line = engine::ParseInt(place.substr(colon + 1));
    frame.lineno = line.value_or(-1);
    return line.has_value();
}

bool IsOurs(const StackTraceSpec& frame)
{
    if (frame.filename.empty())
        return frame.function.find("engine::") == frame.function.npos;
    if (frame.filename.find("Assets/") != frame.filename.npos)
        return true;
    return frame.filename.starts_with("content/") ||
           (frame.filename.starts_with("src/") && !frame.filename.starts_with("src/engine/"));
}

} // namespace

std::vector<StackTraceSpec> ParseStackTrace(const std::string& stack)
{
    constexpr std::string_view AT = " (at ";
    std::vector<StackTraceSpec> frames;
    for (size_t end = stack.size(); end != stack.npos && end > 0;) {
        const size_t feed = stack.rfind('\n', end - 1);
        const size_t start = feed == stack.npos ? 0 : feed + 1;
        const std::string_view line(stack.data() + start, end - start);
        end = feed;
        if (line.find(')') == line.npos)
            continue;

        StackTraceSpec frame;
        // Functions have brackets of their own, "(anonymous namespace)" among them, so the place is
        // looked for from the end.
        const size_t at = line.rfind(AT);
        if (at == line.npos) {
            frame.function = line; // of a library without line numbers
        } else if (!line.ends_with(')')) {
            engine::Log::Info("failed parsing " + std::string(line));
            frame.function = line;
        } else {
            frame.function = line.substr(0, at);
            const size_t first = at + AT.size();
            if (!ReadPlace(line.substr(first, line.size() - 1 - first), frame))
                continue;
            if (frame.filename.starts_with('<') && frame.filename.ends_with('>'))
                frame.filename.clear(); // stands for a file that nobody knows
        }
        frame.in_app = IsOurs(frame);
        frames.push_back(std::move(frame));
    }
    return frames;
}

} // namespace Sentry
