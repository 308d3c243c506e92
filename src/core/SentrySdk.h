#pragma once
// Sends the errors that reach the log to the people who can mend them, one at a time, with the last
// hundred breadcrumbs. Breadcrumbs are short notes on what the program was doing.

#include <string>

struct SentrySdk {
    // Any thread. Costs nothing while no endpoint is set.
    static void AddBreadcrumb(std::string message);

    // Main thread, once a run. The endpoint reads
    // "scheme://public_key:secret_key@host/path/project"; empty: nothing is reported. Running out
    // of memory leaves its mark in every case.
    static void Initialize(const std::string& endpoint, const std::string& version,
                           bool send_device_name);
    // Whether the last run ended for want of memory; true once.
    static bool CheckLastTimeWasMemoryError();

    // Real seconds for one report: a server that never answers may not hold up the program's end.
    static inline double send_limit = 10;

    // The error that was reported last, for the screen; any thread.
    static std::string LastSentErrorMessage();
    static void ClearLastSentErrorMessage();
};
