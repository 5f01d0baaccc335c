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

/// The system's name for the user's block or lock: all users share the names.
std::string OwnName(std::string_view name) {
    return std::string("/").append(name).append("-").append(std::to_string(geteuid()));
}

/// Opens shared memory with this name, and creates it if necessary. Returns -1 if it doesn't belong to the
/// user. If it has a second name, it could be other memory of the user's, and is refused, too.
int OpenShared(const std::string& name) {
    const int handle = shm_open(name.c_str(), O_RDWR | O_CREAT | O_NONBLOCK, 0600);
    struct stat status {};
    if (handle < 0 || (fstat(handle, &status) == 0 && S_ISREG(status.st_mode) && status.st_uid == geteuid() &&
                       status.st_nlink <= 1))
        return handle;
    close(handle);
    return -1;
}

/// Locks the file, also if signals interrupt that.
bool Lock(int handle, int kind) {
    while (flock(handle, kind) != 0) {
        if (errno != EINTR) return false;
    }
    return true;
}

/// Whether the last user of the file has removed its name.
bool IsRemoved(int handle) {
    struct stat status {};
    return fstat(handle, &status) == 0 && status.st_nlink == 0;
}

}  // namespace

// Each process that has the block open has a shared lock on it. If an exclusive lock is possible, no other
// one has it. Blocks are opened and closed with the named lock, and the last one to close a block removes
// both names.

std::unique_ptr<SharedBlock> SharedBlock::Open(std::string_view name, std::string_view lockName,
                                               size_t size) {
    return OrNothing([&]() -> std::unique_ptr<SharedBlock> {
        std::unique_ptr<SharedBlock> block(new SharedBlock);
        block->name_ = OwnName(name);
        block->lockName_ = OwnName(lockName);
        // Lock the named lock. If its last user has removed the name meanwhile, open it again.
        do {
            if (block->lock_ >= 0) close(block->lock_);
            block->lock_ = OpenShared(block->lockName_);
            if (block->lock_ < 0 || !Lock(block->lock_, LOCK_EX)) return {};
        } while (IsRemoved(block->lock_));
        block->block_ = OpenShared(block->name_);
        if (block->block_ < 0) return {};

        // No other process has the block: it's new, or was left after a crash. Fill it with zeros.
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

/// Removes the names if no other process has the block open. Doesn't wait for the locks: if another process
/// has one, the names remain. That does no harm: the next `Open` clears a block that isn't in use.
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

/// The named lock only excludes other objects, so threads have one of their own.
void SharedBlock::lock() {
    threads_.lock();
    Lock(lock_, LOCK_EX);
}

void SharedBlock::unlock() {
    Lock(lock_, LOCK_UN);
    threads_.unlock();
}

}  // namespace mmd::platform
