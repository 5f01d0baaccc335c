#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>

namespace mmd::platform {

/// A library that is loaded while the process runs, and unloaded with the last object that has opened it.
class DynamicLibrary {
public:
    /// Loads a library from `directory`, which has to end with a separator. Without a directory, only loads
    /// from the system's.
    static std::optional<DynamicLibrary> Open(const std::string& name, const std::string& directory = {});
    ~DynamicLibrary();
    DynamicLibrary(DynamicLibrary&& other) noexcept : handle_(std::exchange(other.handle_, nullptr)) {}
    DynamicLibrary& operator=(DynamicLibrary&& other) noexcept {
        std::swap(handle_, other.handle_);
        return *this;
    }

    /// Returns the address of a symbol, or null if the library doesn't have it.
    void* Find(const char* symbol) const;
    /// Returns the handle, and leaves the library loaded. For applications that have libraries loaded and
    /// freed by commands, and can only keep a number in between.
    uint64_t Release();
    /// Unloads a library by the handle that `Release` has returned. Returns false if it isn't one.
    static bool Free(uint64_t handle);

private:
    explicit DynamicLibrary(void* handle) : handle_(handle) {}

    void* handle_;
};

}  // namespace mmd::platform
