#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace mmd::platform {

/// What the system knows about a process. Names that can't be found out are empty.
struct ProcessInfo {
    uint32_t id = 0;
    uint32_t parentId = 0;
    std::string imagePath{};
    std::string parentImagePath{};
    std::optional<std::string> package{};  ///< name of the application's package, if it has one
};

ProcessInfo CurrentProcess();
uint32_t CurrentProcessId();
uint32_t CurrentThreadId();
std::optional<std::string> Environment(std::string_view name);
/// The part after the last '/' or '\'.
std::string_view FileNameOf(std::string_view path);

}  // namespace mmd::platform
