#pragma once
// The one session that this headset takes part in, joined by the nine digits that a desktop shows.
// It lives on when the dialog is closed in which the code was typed.
//
// Main thread, unless it says otherwise.

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

class MultiPlayerNetworking;

struct CollabSession {
    struct Listener { // each may be empty; an object behind it may be gone, so test its Ref
        std::function<void(const std::string& progress)> on_connection_progress;
        std::function<void(const std::string& error)> on_error;
        std::function<void()> done_starting_up; // once: joined, or given up
    };

    struct Entrance { // how the person comes in
        bool muted = false, view_only = false;
        bool reloading = false; // by itself, since the last session has ended
    };

    // Nine digits, with any blanks: the same in three groups. None: it is no code.
    static std::optional<std::string> ValidCode(std::string_view code);

    // In place of the session and the desktop that are connected now.
    static void Start(const std::string& code, Listener listener, const Entrance& entrance);
    static void Stop();
    static void SayThatItHasEnded(const std::string& why); // to whoever hasn't left it by choice
    // Any thread; soon, by itself. If that fails, a box says that the session has ended.
    static void Reload(const std::string& code, Entrance entrance);
    static void ModelBegins(); // of whatever source: a session that is coming back gives way to it
    static std::shared_ptr<MultiPlayerNetworking> Current(); // none: none was started
    static void CodeFromDesktop(const std::string& code);    // any thread; joins at once, muted
};

// The panel in which people type the code. It joins with a code that a desktop sends, too, so that
// people see how far that is. Since any machine nearby may have sent it, nobody hears them then
// until they want it. While it shows, it offers this (core/Offered.h).
class ICodePanel {
public:
    virtual ~ICodePanel() = default;
    virtual void JoinWithCode(const std::string& code) = 0; // as a desktop sent it; maybe no code
};
