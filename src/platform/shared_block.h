#pragma once

#include <cstddef>
#include <memory>
#include <span>
#include <string_view>

#include "platform/sync.h"

namespace mmd::platform {

/// Memory that processes share by name, with a lock that they share by name.
class SharedBlock {
public:
    static std::unique_ptr<SharedBlock> Open(std::string_view name, std::string_view lockName, size_t size);
    ~SharedBlock();
    SharedBlock(const SharedBlock&) = delete;
    SharedBlock& operator=(const SharedBlock&) = delete;

    /// Whether this object made the block, which is then full of zeros.
    bool Created() const { return created_; }
    std::span<std::byte> Data() { return data_; }
    /// Waits without limit. A process that ends while it holds the lock gives it back.
    void lock();
    void unlock();

private:
    SharedBlock() = default;

    std::span<std::byte> data_;
    bool created_ = false;
    int lockHandle_ = -1;
    Mutex threads_;  ///< the named lock tells processes apart, not threads
};

}  // namespace mmd::platform
