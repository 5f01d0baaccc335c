#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <utility>

namespace mmd::platform {

enum class Place {
    System,
    Temporary,      ///< the user's own part of the temporary folder, which others can't enter
    ShaderResults,  ///< in that one
};
/// The folder's path. It ends in a separator: names are joined to it with nothing between.
std::string PathOf(Place place);

/// The path with a separator at its end, unless it has one or is empty.
std::string AsFolder(std::string path);
/// What can't be removed stays.
void RemoveFile(const std::string& path);

enum class Mode {
    Read,       ///< an existing file
    Create,     ///< a new or emptied file, for writing
    Append,     ///< a new or existing file, for writing at its end
    Join,       ///< the same, beside other writers who do so
    ReadWrite,  ///< a new or emptied file, for both
};

/// An open file. Readers may share a file; while one writer has it open, a second one can't open it. Writers
/// get files of their user's alone, which others can't read, and no links.
class File {
public:
    static std::optional<File> Open(const std::string& path, Mode mode);
    ~File();
    File(File&& other) noexcept : handle_(std::exchange(other.handle_, -1)) {}
    File& operator=(File&& other) noexcept {
        std::swap(handle_, other.handle_);
        return *this;
    }

    /// The number of bytes read: fewer than asked for at the end of the file or on an error.
    size_t Read(std::span<std::byte> into);
    /// True when everything was written.
    bool Write(std::span<const std::byte> data);
    /// 0 when it can't be told.
    uint64_t Size() const;
    /// Moves on from the present position.
    bool Skip(uint64_t bytes);

private:
    explicit File(int handle) : handle_(handle) {}

    int handle_;
};

}  // namespace mmd::platform
