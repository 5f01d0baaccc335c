#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>

namespace mmd::platform {

/// A library loaded while the process runs; unloaded with the last object that opened it.
class DynamicLibrary {
public:
    /// From `directory`, which the name follows directly; without one from the system directory only.
    static std::optional<DynamicLibrary> Open(const std::string& name, const std::string& directory = {});
    ~DynamicLibrary();
    DynamicLibrary(DynamicLibrary&& other) noexcept : handle_(std::exchange(other.handle_, nullptr)) {}
    DynamicLibrary& operator=(DynamicLibrary&& other) noexcept {
        std::swap(handle_, other.handle_);
        return *this;
    }

    /// Null when the library has no such symbol.
    void* Find(const char* symbol) const;
    /// Hands the handle over: the library stays loaded.
    uint64_t Release();
    /// Gives back a handle that was handed over. False for a number that is none.
    static bool Free(uint64_t handle);

private:
    explicit DynamicLibrary(void* handle) : handle_(handle) {}

    void* handle_;
};

}  // namespace mmd::platform
