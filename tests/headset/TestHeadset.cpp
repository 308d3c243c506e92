#include "headset/TestHeadset.h"

#include <cstdlib>
#include <fstream>
#include <sstream>

namespace {

constexpr const char* VARIABLES[] = {"XR_RUNTIME_JSON",
                                     "TEST_HEADSET",
                                     "XR_ENABLE_API_LAYERS",
                                     "XR_API_LAYER_PATH",
                                     "XR_CORE_VALIDATION_EXPORT_TYPE",
                                     "XR_CORE_VALIDATION_FILE_NAME"};

std::string Read(const std::filesystem::path& file)
{
    std::stringstream text;
    text << std::ifstream(file).rdbuf();
    return text.str();
}

} // namespace

TestHeadset::TestHeadset(const Json& at_first)
{
    Say(at_first);
    const std::string values[] = {
        HEADSET_FOLDER "/runtime.json",
        folder.path / "script",
        "XR_APILAYER_QUORVANE_egl_for_validation:XR_APILAYER_LUNARG_core_validation",
        HEADSET_FOLDER "/layers:/usr/share/openxr/1/api_layers/explicit.d",
        "text",
        folder.path / "validation"};
    for (size_t i = 0; i < std::size(values); i++)
        setenv(VARIABLES[i], values[i].c_str(), true);
}

TestHeadset::~TestHeadset()
{
    for (const char* variable : VARIABLES)
        unsetenv(variable);
    EXPECT_EQ(Faults(), "");
}

void TestHeadset::Say(const Json& line)
{
    std::ofstream(folder.path / "script", std::ios::app) << line << "\n";
}

std::vector<TestHeadset::Json> TestHeadset::Reported(const char* kind)
{
    std::vector<Json> found;
    std::ifstream report(folder.path / "script.report");
    for (std::string line; std::getline(report, line);)
        if (Json one = Json::parse(line); one.contains(kind))
            found.push_back(std::move(one));
    return found;
}

std::string TestHeadset::Faults()
{
    std::string faults;
    for (const Json& fault : Reported("fault"))
        faults += fault.dump() + "\n";
    const std::string validation = Read(folder.path / "validation");
    for (size_t at = 0; (at = validation.find("VALID_ERROR", at)) != validation.npos; at++)
        faults += validation.substr(at, 400) + "\n";
    return faults;
}

engine::Image TestHeadset::Saved(const std::string& pictures, const std::string& eye) const
{
    const std::string file = Read(NameFor(pictures) + "-" + eye + ".png");
    const auto* bytes = reinterpret_cast<const uint8_t*>(file.data());
    return engine::DecodeImage({bytes, file.size()}).value();
}
