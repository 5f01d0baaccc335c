#pragma once

#include <string>

#include "mmd/host_interface.h"

namespace sim {

/// The built shared library, loaded as the host's driver loads it. Loading attaches, closing detaches.
class LoadedLibrary {
public:
    explicit LoadedLibrary(const std::string& path);
    LoadedLibrary(const LoadedLibrary&) = delete;
    LoadedLibrary& operator=(const LoadedLibrary&) = delete;
    ~LoadedLibrary();

    /// False when it could not be loaded; `Error` says why.
    explicit operator bool() const { return initialize_ != nullptr; }
    const std::string& Error() const { return error_; }

    /// Hands `callbacks` over and takes the library's entries.
    mmd::MmdllEntryTable TakeEntries(mmd::MmdllHostRecord& callbacks) const;

    /// An exported function, or null.
    template <typename Function>
    Function* Find(const char* name) const {
        return reinterpret_cast<Function*>(FindSymbol(name));
    }

    /// Whether the system still holds the library of this path in memory.
    static bool IsLoaded(const std::string& path);

private:
    void* FindSymbol(const char* name) const;

    void* handle_;
    void (*initialize_)(mmd::MmdllHostRecord*, mmd::MmdllEntryTable*) = nullptr;
    std::string error_;
};

}  // namespace sim
