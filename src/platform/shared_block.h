#pragma once

#include <cstddef>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>

namespace mmd::platform {

/// Memory that a user's processes share by name, with a lock that they share by name. It exists as long as
/// somebody has it open.
class SharedBlock {
public:
    /// Null when the system refuses it, a block of this name is smaller or another user has laid one in the
    /// way.
    static std::unique_ptr<SharedBlock> Open(std::string_view name, std::string_view lockName, size_t size);
    ~SharedBlock();
    SharedBlock(const SharedBlock&) = delete;
    SharedBlock& operator=(const SharedBlock&) = delete;

    /// Whether this object made the block, which is then full of zeros.
    bool Created() const { return created_; }
    std::span<std::byte> Data() { return data_; }
    /// Waits without limit. A process that ends while it holds the lock gives it back. Not recursive.
    void lock();
    void unlock();

private:
    SharedBlock() = default;

    std::string name_;
    std::string lockName_;
    std::span<std::byte> data_;
    bool created_ = false;
    int block_ = -1;
    int lock_ = -1;
    std::mutex threads_;  ///< the named lock tells objects apart, not threads
};

}  // namespace mmd::platform
