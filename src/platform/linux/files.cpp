#include "platform/files.h"

#include <cerrno>
#include <dlfcn.h>
#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/machine.h"
#include "platform/no_throw.h"

namespace mmd::platform {

namespace {

/// The path of the library that contains this code, or of the program if it's linked statically.
std::string OwnImagePath() {
    Dl_info info{};
    std::error_code error;
    if (dladdr(reinterpret_cast<const void*>(&OwnImagePath), &info) && info.dli_fname) {
        const auto path = std::filesystem::canonical(info.dli_fname, error);
        if (!error) return path.string();
    }
    return std::filesystem::read_symlink("/proc/self/exe", error).string();
}

/// The folder in the machine's description (machine.h), or else the library's own.
std::string SystemDirectory() {
    if (std::string path = MachineInForce()->systemDirectory; !path.empty()) return path;
    const std::string image = OwnImagePath();
    return image.substr(0, image.rfind('/') + 1);
}

/// Returns the folder in the machine's description, unchecked, or else the user's own in the temporary one.
/// The latter is created if necessary. It must belong to the user, and nobody else may write to it.
std::string TemporaryDirectory() {
    if (std::string path = MachineInForce()->temporaryDirectory; !path.empty()) return path;
    const std::optional<std::string> shared = Environment("TMPDIR");
    const std::string path =
        AsFolder(shared && !shared->empty() ? *shared : "/tmp") + "mmd-" + std::to_string(geteuid());
    mkdir(path.c_str(), 0700);
    struct stat status {};
    const bool isOwn = lstat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode) &&
                       status.st_uid == geteuid() && (status.st_mode & (S_IWGRP | S_IWOTH)) == 0;
    return isOwn ? path : "/dev/null";  // so that no file can be opened or created
}

/// A file that is written is created if necessary, and mustn't be a symbolic link. It isn't emptied here:
/// `File::Open` first makes sure that no other process writes to it. With `Join`, others may do so.
int OpenFlags(Mode mode) {
    constexpr int kWrites = O_CREAT | O_NOFOLLOW;
    switch (mode) {
        case Mode::Read: return O_RDONLY;
        case Mode::Create: return O_WRONLY | kWrites;
        case Mode::Append:
        case Mode::Join: return O_WRONLY | O_APPEND | kWrites;
        case Mode::ReadWrite: return O_RDWR | kWrites;
    }
    return O_RDONLY;
}

}  // namespace

std::string AsFolder(std::string path) {
    if (!path.empty() && !path.ends_with('/')) path += '/';
    return path;
}

void RemoveFile(const std::string& path) { unlink(path.c_str()); }

std::string PathOf(Place place) {
    return OrNothing([&] {
        if (place == Place::System) return AsFolder(SystemDirectory());
        std::string path = AsFolder(TemporaryDirectory());
        if (place == Place::ShaderResults) path += "log/";  // isn't created: without it, there are no results
        return path;
    });
}

/// Refuses everything but regular files, and files that other users could change or read.
std::optional<File> File::Open(const std::string& path, Mode mode) {
    // O_NONBLOCK: opening a pipe would wait for its other end.
    const int handle = open(path.c_str(), OpenFlags(mode) | O_CLOEXEC | O_NONBLOCK, 0600);
    if (handle < 0) return {};
    File file(handle);

    struct stat status {};
    if (fstat(handle, &status) != 0 || !S_ISREG(status.st_mode)) return {};
    if (mode == Mode::Read) return file;
    // Another user could read the file, or the name could be a second one of some other file of the user's.
    if (status.st_uid != geteuid() || status.st_nlink > 1) return {};
    if (mode == Mode::Join) return file;
    // Empty the file only when no other writer has it. Some file systems don't support locks.
    if (flock(handle, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) return {};
    if (mode != Mode::Append && status.st_size > 0 && ftruncate(handle, 0) != 0) return {};
    return file;
}

File::~File() {
    if (handle_ >= 0) close(handle_);
}

size_t File::Read(std::span<std::byte> into) {
    size_t done = 0;
    while (done < into.size()) {
        const ssize_t count = read(handle_, into.data() + done, into.size() - done);
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) break;
        done += static_cast<size_t>(count);
    }
    return done;
}

bool File::Write(std::span<const std::byte> data) {
    while (!data.empty()) {
        const ssize_t count = write(handle_, data.data(), data.size());
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) return false;
        data = data.subspan(static_cast<size_t>(count));
    }
    return true;
}

uint64_t File::Size() const {
    struct stat status {};
    return fstat(handle_, &status) == 0 ? static_cast<uint64_t>(status.st_size) : 0;
}

bool File::Skip(uint64_t bytes) {
    return bytes <= INT64_MAX && lseek(handle_, static_cast<off_t>(bytes), SEEK_CUR) >= 0;
}

}  // namespace mmd::platform
