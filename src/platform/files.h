#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <utility>

namespace mmd::platform {

/// A folder that the system provides.
enum class Place {
    System,         ///< the system's folder for libraries and data files, such as logos
    Temporary,      ///< the user's own part of the temporary folder, which other users can't access
    ShaderResults,  ///< a folder in the temporary one, for the GPU times of tested shaders
};
/// The path of the folder, with a separator at its end: just append a file's name.
std::string PathOf(Place place);

/// Adds a separator to the path, unless it has one or is empty.
std::string AsFolder(std::string path);
/// Deletes a file, if that's possible.
void RemoveFile(const std::string& path);

/// What a file is opened for.
enum class Mode {
    Read,       ///< an existing file
    Create,     ///< a new or emptied file, for writing
    Append,     ///< a new or existing file, for writing at its end
    Join,       ///< as `Append`, but other processes may write to the file at the same time
    ReadWrite,  ///< a new or emptied file, for reading and writing
};

/// An open file. Several readers can share a file, but only one writer can have it open, except with
/// `Mode::Join`. Files that are written must belong to the user, and mustn't be links; other users can't read
/// new ones.
class File {
public:
    static std::optional<File> Open(const std::string& path, Mode mode);
    ~File();
    File(File&& other) noexcept : handle_(std::exchange(other.handle_, -1)) {}
    File& operator=(File&& other) noexcept {
        std::swap(handle_, other.handle_);
        return *this;
    }

    /// Returns the number of bytes that were read: fewer than `into` has room for at the end of the file, or
    /// after an error.
    size_t Read(std::span<std::byte> into);
    /// Returns false if not everything was written.
    bool Write(std::span<const std::byte> data);
    /// Size in bytes; 0 if it's unknown.
    uint64_t Size() const;
    /// Skips bytes from the current position.
    bool Skip(uint64_t bytes);

private:
    explicit File(int handle) : handle_(handle) {}

    int handle_;  ///< file descriptor; -1 after a move
};

}  // namespace mmd::platform
