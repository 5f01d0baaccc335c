#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "platform/sync.h"

namespace mmd {

/// The folder into which diagnostics write their files. The last opened adapter chooses it for all.
class LogFolder {
public:
    static constexpr size_t kLongestPath = 1023;

    LogFolder();
    ~LogFolder();
    LogFolder(const LogFolder&) = delete;
    LogFolder& operator=(const LogFolder&) = delete;

    /// A path that is empty or too long changes nothing.
    void Set(std::string_view path);
    std::string Path() const;

private:
    mutable platform::Mutex lock_;
    std::string path_;
};

/// The folder of the attached library; the system's temporary folder while nobody chose one.
std::string GetLogFolder();

}  // namespace mmd
