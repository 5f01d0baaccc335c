#pragma once

#include <string>

#include "mmd/host_interface.h"

namespace sim {

/// The library as a shared object, loaded as a real host driver does it. The destructor unloads it.
class LoadedLibrary {
public:
    explicit LoadedLibrary(const std::string& path);
    LoadedLibrary(const LoadedLibrary&) = delete;
    LoadedLibrary& operator=(const LoadedLibrary&) = delete;
    ~LoadedLibrary();

    /// False when it could not be loaded; `Error` says why.
    explicit operator bool() const { return initialize_ != nullptr; }
    const std::string& Error() const { return error_; }

    /// Passes the host's callbacks to the library, and returns the library's entries.
    mmd::MmdllEntryTable TakeEntries(mmd::MmdllHostRecord& callbacks) const;

    /// An exported function, or null.
    template <typename Function>
    Function* Find(const char* name) const {
        return reinterpret_cast<Function*>(FindSymbol(name));
    }

    /// Whether the library at this path is still loaded in this process.
    static bool IsLoaded(const std::string& path);

private:
    void* FindSymbol(const char* name) const;

    void* handle_;
    void (*initialize_)(mmd::MmdllHostRecord*, mmd::MmdllEntryTable*) = nullptr;
    std::string error_;
};

}  // namespace sim
