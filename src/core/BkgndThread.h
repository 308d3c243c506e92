#pragma once
// Starts the program's own threads, and shares one worker among all short background jobs: searches
// for snapping, laser rays, thumbnails. Their results are polled once a frame, never waited for.

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

struct BkgndThread {
    // A thread that was started. Dropping it changes nothing.
    class Handle {
    public:
        bool Running() const;
        // Waits until it has ended. The main thread asks Running instead, and goes on running
        // posted actions meanwhile: the thread may be waiting for one.
        void Join() const;

        struct State;
        explicit Handle(std::shared_ptr<State> state = nullptr) : state(std::move(state)) {}

    private:
        std::shared_ptr<State> state;
    };

    // Any thread. What `body` throws is logged and ends the thread. The thread counts as busy
    // except while it waits through Clock.
    static Handle Start(std::string name, std::function<void()> body);
    // Runs `step` again and again until it returns false or the program ends. After a failure it
    // pauses: 100 ms, then 10 ms longer for each further failure in a row.
    static Handle StartRepeatedly(std::string name, std::function<bool()> step);

    // Background threads: false if the program ended meanwhile.
    static bool Pause(double seconds);
    static bool Ending();
    // Main thread, through EndRun: ends the pauses and the shared worker, then runs posted actions
    // until the last thread has ended. Whoever owns a thread has closed its queue or socket before.
    static void EndAll();

    // One for each requester, usually a tool, a finder or a controller. It holds at most one
    // waiting job; a newer one takes its place in the queue. Jobs run one at a time, also after
    // their dispatcher is gone, so they own what they use. They must not wait for the main thread.
    class Dispatcher {
    public:
        Dispatcher();
        // Hands back the job that it replaced before it had started; none: an empty function.
        std::function<void()> Schedule(std::function<void()> job);

        struct State;

    private:
        std::shared_ptr<State> state;
    };

    // Runs one function on the shared worker and keeps its result. Copies share it. A function that
    // throws never answers.
    template <class T>
    class Compute {
    public:
        explicit Compute(std::function<T()> run)
            : Compute([run = std::move(run)](const Compute&) { return run(); })
        {
        }
        // The function asks `Interrupted` now and then.
        explicit Compute(std::function<T(const Compute&)> run) : state(std::make_shared<State>())
        {
            Dispatcher().Schedule([self = *this, run = std::move(run)] {
                auto result = run(self);
                std::lock_guard hold(self.state->lock);
                self.state->result.emplace(std::move(result));
                self.state->got_answer = true;
            });
        }

        // Any thread; again after it was there once.
        std::optional<T> TryGetAnswer() const
        {
            if (!state->got_answer)
                return std::nullopt;
            std::lock_guard hold(state->lock);
            return state->result;
        }
        void Interrupt() { state->interrupt = true; } // the answer is no longer wanted
        bool Interrupted() const { return state->interrupt; }

    private:
        struct State {
            std::mutex lock;
            std::optional<T> result;
            std::atomic<bool> got_answer = false; // set after result
            std::atomic<bool> interrupt = false;
        };
        std::shared_ptr<State> state;
    };
};
