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
    DynamicLibrary(DynamicLibrary&& other) noexcept
        : handle_(std::exchange(other.handle_, nullptr)), builtIn_(std::move(other.builtIn_)) {}
    DynamicLibrary& operator=(DynamicLibrary&& other) noexcept {
        std::swap(handle_, other.handle_);
        std::swap(builtIn_, other.builtIn_);
        return *this;
    }

    /// Null when the library has no such symbol.
    void* Find(const char* symbol) const;
    /// Hands the handle over: the library stays loaded.
    uint64_t Release();

private:
    DynamicLibrary(void* handle, std::string builtIn) : handle_(handle), builtIn_(std::move(builtIn)) {}

    void* handle_;
    std::string builtIn_;  ///< name of a library that the machine brings along
};

}  // namespace mmd::platform
