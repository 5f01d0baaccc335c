#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "platform/sync.h"

namespace mmd {

/// The folder for diagnostic files. All adapters share it, and the one that was opened last chooses it.
class LogFolder {
public:
    static constexpr size_t kLongestPath = 1023;

    LogFolder();
    ~LogFolder();
    LogFolder(const LogFolder&) = delete;
    LogFolder& operator=(const LogFolder&) = delete;

    /// Sets the folder. An empty or too long path changes nothing.
    void Set(std::string_view path);
    std::string Path() const;

private:
    mutable platform::Mutex lock_;
    std::string path_;
};

/// The attached library's folder for diagnostic files, or the system's temporary folder if none was set.
std::string GetLogFolder();

}  // namespace mmd
