/*
 * Builds a simulated computer around the library's file and opens Direct3D 9 and 11 devices on it.
 * The constructor puts a temporary settings file in place, loads the library and opens an adapter.
 * The destructor undoes this in reverse and collects what the host reported.
 */
#include "computer.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <sstream>
#include <stdexcept>

#include "platform/machine_file.h"
#include "simulator/host/adapter_records.h"

namespace {

// Shared by all computers and filled by their destructors, so the problems of a computer show up
// only after it is closed.
std::vector<std::string> noticed;

/// Switches every improvement of the control panel off. With `CmStrategyDecision` = 3 the library decides at
/// once which features may run.
const Computer::Settings kNothingElse{{"QMXNextVideoSettings_NA", "1"},
                                      {"Denoise_ENABLE_DEF", "0"},
                                      {"ColorStretch_ENABLE_DEF", "0"},
                                      {"CmStrategyDecision", "3"}};

/// While it lives, libraries that are loaded get these settings, together with those from the user's own
/// settings file. It writes both into a temporary file, which `MMD_MACHINE` names meanwhile.
class MachineFile {
public:
    explicit MachineFile(const Computer::Settings& settings) {
        std::ostringstream text;
        text << std::ifstream(own_).rdbuf();
        // The library ignores `[*\DXVA]` where there is a section with the key's whole name, so that one gets
        // the settings, too.
        const std::string whole = "[" + std::string(sim::kSettingsKey) + "]\n", any = "[*\\DXVA]\n";
        const bool hasWhole = text.str().find(whole) != std::string::npos;
        const auto section = [&](const Computer::Settings& values) {
            const std::string lines = WordsOf(values, "\n") + "\n";
            return any + lines + (hasWhole ? whole + lines : "");
        };
        // The order sets the precedence: first the defaults, then the user's own text, last the
        // caller's settings, which are to win. The line break keeps a last line without an end
        // from running into the next section. The stream closes with this statement, so the file
        // is complete before the variable names it.
        std::ofstream(path_) << section(kNothingElse) << text.str() << '\n' << section(settings);
        setenv(kVariable, path_.c_str(), 1);
    }
    MachineFile(const MachineFile&) = delete;
    MachineFile& operator=(const MachineFile&) = delete;
    ~MachineFile() {
        // Restored before the file is removed, so the variable doesn't name a deleted file.
        setenv(kVariable, own_.c_str(), 1);
        std::filesystem::remove(path_);
    }

private:
    static constexpr const char* kVariable = "MMD_MACHINE";

    // Initialised before the constructor's body changes the variable, so this is the user's path
    // and not the temporary one.
    const std::string own_ = mmd::platform::MachineFilePath();
    // The name is fixed, so only one MachineFile may exist at a time.
    const std::string path_ = std::string(MMD_PICTURES) + "/computer.ini";
};

}  // namespace

Computer::Computer(const sim::Chip& chip, const Settings& settings) : description_{.chip = chip} {
    // Lives until the constructor ends, so the settings are in place both while the library loads
    // and while the adapter opens.
    const MachineFile file(settings);
    library_.emplace(MMD_LIBRARY);
    if (!*library_) throw std::runtime_error(library_->Error());
    mmd::MmdllHostRecord callbacks = dx9_.Callbacks();
    dx9_.SetEntries(library_->TakeEntries(callbacks));
    const mmd::HostAdapterRecordA a = sim::MakeAdapterRecordA(description_);
    const mmd::HostAdapterRecordB b = sim::MakeAdapterRecordB(description_);
    const void* records[] = {nullptr, &b};
    adapter_ = dx9_.Entries().OpenAdapter(nullptr, &a, records);
    if (!adapter_) throw std::runtime_error("the library refuses the adapter");
}

// Devices go before their adapter, and the library is unloaded only after the last call into it.
// The problems are taken at the end, so those reported while closing are included.
Computer::~Computer() {
    dx11_.CloseDevices();
    dx9_.CloseDevices();
    dx9_.Entries().CloseAdapter(adapter_);
    library_.reset();
    std::ranges::move(host_.Problems(), std::back_inserter(noticed));
}

sim::Dx9Device& Computer::OpenDx9() {
    sim::Dx9Device& device = dx9_.OpenDevice(adapter_);
    if (!device) throw std::runtime_error("the library refuses the device");
    return device;
}

sim::Dx11Device& Computer::OpenDx11() {
    // The declaration supplies the function's type, but the address comes from the loaded library.
    // This path uses fresh adapter records instead of `adapter_`.
    const auto create = library_->Find<decltype(MmdDxxCreateDevice)>("MmdDxxCreateDevice");
    const auto a = sim::MakeAdapterRecordA(description_);
    const auto b = sim::MakeAdapterRecordB(description_);
    sim::Dx11Device& device = dx11_.OpenDevice(create, a, b);
    if (!device) throw std::runtime_error("the library refuses the Direct3D 11 device");
    return device;
}

bool Computer::IsDescribed() { return std::filesystem::exists(mmd::platform::MachineFilePath()); }

const std::vector<std::string>& Computer::Problems() { return noticed; }

// The separator goes only between entries: {a, 1} and {b, 2} give "a = 1, b = 2", and no settings
// give an empty string.
std::string WordsOf(const Computer::Settings& settings, const char* separator) {
    std::string words;
    for (const auto& [name, value] : settings)
        words.append(words.empty() ? "" : separator).append(name).append(" = ").append(value);
    return words;
}
