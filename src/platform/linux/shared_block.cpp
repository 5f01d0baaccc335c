#include "platform/shared_block.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/no_throw.h"

namespace mmd::platform {

namespace {

/// The name among those of all users.
std::string OwnName(std::string_view name) {
    return std::string("/").append(name).append("-").append(std::to_string(geteuid()));
}

/// Negative when there is none that belongs to the user. He may have other memory there, to which somebody
/// has given this name, too.
int OpenShared(const std::string& name) {
    const int handle = shm_open(name.c_str(), O_RDWR | O_CREAT | O_NONBLOCK, 0600);
    struct stat status {};
    if (handle < 0 || (fstat(handle, &status) == 0 && S_ISREG(status.st_mode) && status.st_uid == geteuid() &&
                       status.st_nlink <= 1))
        return handle;
    close(handle);
    return -1;
}

bool Lock(int handle, int kind) {
    while (flock(handle, kind) != 0) {
        if (errno != EINTR) return false;
    }
    return true;
}

bool IsRemoved(int handle) {
    struct stat status {};
    return fstat(handle, &status) == 0 && status.st_nlink == 0;
}

}  // namespace

// Whoever has the block open holds a shared lock on it, so an exclusive one tells that nobody else has.
// Opening and closing happen under the named lock. The last to close removes both names.

std::unique_ptr<SharedBlock> SharedBlock::Open(std::string_view name, std::string_view lockName,
                                               size_t size) {
    return OrNothing([&]() -> std::unique_ptr<SharedBlock> {
        std::unique_ptr<SharedBlock> block(new SharedBlock);
        block->name_ = OwnName(name);
        block->lockName_ = OwnName(lockName);
        do {
            if (block->lock_ >= 0) close(block->lock_);
            block->lock_ = OpenShared(block->lockName_);
            if (block->lock_ < 0 || !Lock(block->lock_, LOCK_EX)) return {};
        } while (IsRemoved(block->lock_));
        block->block_ = OpenShared(block->name_);
        if (block->block_ < 0) return {};

        if (Lock(block->block_, LOCK_EX | LOCK_NB)) {
            block->created_ = true;
            if (ftruncate(block->block_, 0) != 0) return {};
            if (ftruncate(block->block_, static_cast<off_t>(size)) != 0) return {};
        }
        struct stat status {};
        if (!Lock(block->block_, LOCK_SH) || fstat(block->block_, &status) != 0) return {};
        if (static_cast<uint64_t>(status.st_size) < size) return {};

        void* data = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, block->block_, 0);
        if (data == MAP_FAILED) return {};
        block->data_ = {static_cast<std::byte*>(data), size};
        Lock(block->lock_, LOCK_UN);
        return block;
    });
}

SharedBlock::~SharedBlock() {
    if (!data_.empty()) munmap(data_.data(), data_.size());
    if (block_ >= 0) {
        if (Lock(lock_, LOCK_EX | LOCK_NB) && Lock(block_, LOCK_EX | LOCK_NB)) {
            shm_unlink(name_.c_str());
            shm_unlink(lockName_.c_str());
        }
        close(block_);
    }
    if (lock_ >= 0) close(lock_);
}

void SharedBlock::lock() {
    threads_.lock();
    Lock(lock_, LOCK_EX);
}

void SharedBlock::unlock() {
    Lock(lock_, LOCK_UN);
    threads_.unlock();
}

}  // namespace mmd::platform
