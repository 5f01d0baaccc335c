#pragma once

#include <cstddef>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>

namespace mmd::platform {

/// Memory that all processes of a user can open by its name, with a lock that has a name, too. It exists as
/// long as a process has it open.
class SharedBlock {
public:
    /// Opens the memory, or creates it. Returns null if the system refuses, if the existing memory is smaller
    /// than `size`, or if another user has taken the name.
    static std::unique_ptr<SharedBlock> Open(std::string_view name, std::string_view lockName, size_t size);
    ~SharedBlock();
    SharedBlock(const SharedBlock&) = delete;
    SharedBlock& operator=(const SharedBlock&) = delete;

    /// Whether this object has created the memory, which is then full of zeros.
    bool Created() const { return created_; }
    std::span<std::byte> Data() { return data_; }
    /// Waits as long as necessary. If a process ends while it has the lock, the lock is released. Not
    /// recursive.
    void lock();
    void unlock();

private:
    SharedBlock() = default;

    std::string name_;
    std::string lockName_;
    std::span<std::byte> data_;
    bool created_ = false;
    int block_ = -1;  ///< file descriptors; -1 before they are opened
    int lock_ = -1;
    std::mutex threads_;  ///< `lock_` only excludes other objects, not other threads
};

}  // namespace mmd::platform
