#include "platform/process.h"

#include <cstdlib>
#include <filesystem>
#include <unistd.h>

#include "platform/machine.h"
#include "platform/no_throw.h"

namespace mmd::platform {

namespace {

std::string ImagePath(const std::string& process) {
    std::error_code error;
    return std::filesystem::read_symlink("/proc/" + process + "/exe", error).string();
}

}  // namespace

/// The machine's description may contain another process, for tests.
ProcessInfo CurrentProcess() {
    ProcessInfo info{.id = CurrentProcessId(), .parentId = static_cast<uint32_t>(getppid())};
    OrNothing([&] {
        if (std::optional<ProcessInfo> process = MachineInForce()->process) {
            info = std::move(*process);
            return;
        }
        info.imagePath = ImagePath("self");
        info.parentImagePath = ImagePath(std::to_string(info.parentId));
    });
    return info;
}

uint32_t CurrentProcessId() { return static_cast<uint32_t>(getpid()); }

uint32_t CurrentThreadId() { return static_cast<uint32_t>(gettid()); }

/// Variables in the machine's description (machine.h) come first.
std::optional<std::string> Environment(std::string_view name) {
    return OrNothing([&]() -> std::optional<std::string> {
        const std::string key(name);
        const MachineInForce machine;
        if (const auto found = machine->environment.find(key); found != machine->environment.end()) {
            return found->second;
        }
        const char* value = std::getenv(key.c_str());
        if (!value) return {};
        return value;
    });
}

}  // namespace mmd::platform
