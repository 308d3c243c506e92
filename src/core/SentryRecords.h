#pragma once
// An error report as its receiver expects it: fields by name and in this order. Text that was never
// set is written as an empty one.

#include <cstdint>
#include <string>
#include <vector>

#include <boost/describe/class.hpp>

namespace Sentry {

struct App {
    std::string app_identifier, app_start_time, device_app_hash, build_type, app_name, app_version,
        app_build;
};
BOOST_DESCRIBE_STRUCT(App, (),
                      (app_identifier, app_start_time, device_app_hash, build_type, app_name,
                       app_version, app_build))

struct Gpu {
    std::string name;
    int32_t id = 0, vendor_id = 0;
    std::string vendor_name;
    int32_t memory_size = 0; // MB
    std::string api_type;
    bool multi_threaded_rendering = false;
    std::string version, npot_support;
};
BOOST_DESCRIBE_STRUCT(Gpu, (),
                      (name, id, vendor_id, vendor_name, memory_size, api_type,
                       multi_threaded_rendering, version, npot_support))

struct OperatingSystem {
    std::string name, version, raw_description, build, kernel_version;
};
BOOST_DESCRIBE_STRUCT(OperatingSystem, (), (name, version, raw_description, build, kernel_version))

struct Device {
    std::string name, family, model, model_id, arch, cpu_description;
    float battery_level = 0; // percent
    std::string battery_status, orientation;
    bool simulator = false;
    int64_t memory_size = 0; // bytes
    std::string timezone, device_type;
};
BOOST_DESCRIBE_STRUCT(Device, (),
                      (name, family, model, model_id, arch, cpu_description, battery_level,
                       battery_status, orientation, simulator, memory_size, timezone, device_type))

struct Context {
    App app;
    Gpu gpu;
    OperatingSystem os;
    Device device;
};
BOOST_DESCRIBE_STRUCT(Context, (), (app, gpu, os, device))

struct SdkVersion {
    std::string name, version;
};
BOOST_DESCRIBE_STRUCT(SdkVersion, (), (name, version))

struct Breadcrumb {
    std::string timestamp, message;
};
BOOST_DESCRIBE_STRUCT(Breadcrumb, (), (timestamp, message))

struct User {
    std::string email;
};
BOOST_DESCRIBE_STRUCT(User, (), (email))

struct Tags {
    std::string deviceUniqueIdentifier;
};
BOOST_DESCRIBE_STRUCT(Tags, (), (deviceUniqueIdentifier))

struct Extra {
    std::string unityVersion, screenOrientation;
};
BOOST_DESCRIBE_STRUCT(Extra, (), (unityVersion, screenOrientation))

struct StackTraceSpec {
    std::string filename, function, module;
    int32_t lineno = -1; // −1: unknown
    bool in_app = false;
};
BOOST_DESCRIBE_STRUCT(StackTraceSpec, (), (filename, function, module, lineno, in_app))

struct StackTraceContainer {
    std::vector<StackTraceSpec> frames; // the innermost last
};
BOOST_DESCRIBE_STRUCT(StackTraceContainer, (), (frames))

struct ExceptionSpec {
    std::string type, value;
    StackTraceContainer stacktrace;
};
BOOST_DESCRIBE_STRUCT(ExceptionSpec, (), (type, value, stacktrace))

struct ExceptionContainer {
    std::vector<ExceptionSpec> values;
};
BOOST_DESCRIBE_STRUCT(ExceptionContainer, (), (values))

struct SentryEvent {
    std::string event_id, message, timestamp, logger, level, platform, release;
    Context contexts;
    SdkVersion sdk;
    std::vector<Breadcrumb> breadcrumbs; // the oldest first
    User user;
    Tags tags;
    Extra extra;
};
BOOST_DESCRIBE_STRUCT(SentryEvent, (),
                      (event_id, message, timestamp, logger, level, platform, release, contexts,
                       sdk, breadcrumbs, user, tags, extra))

struct SentryExceptionEvent : SentryEvent {
    ExceptionContainer exception;
};
BOOST_DESCRIBE_STRUCT(SentryExceptionEvent, (SentryEvent), (exception))

// Where reports go. Throws std::invalid_argument, which never quotes the text: it holds the keys.
struct Dsn {
    explicit Dsn(const std::string& dsn); // "scheme://public_key:secret_key@host/path/project"
    std::string callUri, publicKey, secretKey;
};

// Lines as the log writes them, "function(arguments) (at file:line)", the innermost first.
std::vector<StackTraceSpec> ParseStackTrace(const std::string& stack);

} // namespace Sentry
