#include "services/log_folder.h"

#include <atomic>
#include <mutex>

#include "platform/files.h"
#include "services/trace.h"

namespace mmd {
namespace {

constinit std::atomic<const LogFolder*> currentFolder = nullptr;

}  // namespace

LogFolder::LogFolder() { currentFolder.store(this, std::memory_order_release); }

LogFolder::~LogFolder() { currentFolder.store(nullptr, std::memory_order_release); }

void LogFolder::Set(std::string_view path) {
    if (path.empty() || path.size() > kLongestPath) return TraceFailure(TraceCategory::System);
    const std::scoped_lock lock(lock_);
    path_ = platform::AsFolder(std::string(path));
}

std::string LogFolder::Path() const {
    const std::scoped_lock lock(lock_);
    return path_;
}

std::string GetLogFolder() {
    std::string path;
    if (const LogFolder* folder = currentFolder.load(std::memory_order_acquire)) path = folder->Path();
    return path.empty() ? platform::PathOf(platform::Place::Temporary) : path;
}

}  // namespace mmd
