#pragma once

#include <memory>

#include "mmd/host_interface.h"

namespace mmd {

/// A synchronisation object of the host. While the library has acquired it, other engines keep off what it
/// stands for.
class HostObjectHolder {
public:
    /// Null when the host makes none.
    static std::unique_ptr<HostObjectHolder> Create(HostHandle device);
    ~HostObjectHolder();
    HostObjectHolder(const HostObjectHolder&) = delete;
    HostObjectHolder& operator=(const HostObjectHolder&) = delete;

    /// Gives an earlier acquisition back first: there is one at most.
    void Acquire(HostHandle context);
    /// False when there was none.
    bool Release(HostHandle context);

private:
    explicit HostObjectHolder(HostHandle device) : device_(device) {}

    const HostHandle device_;
    HostHandle object_ = 0;
    bool acquired_ = false;
};

/// The two objects of a surface that engines share.
struct HostObjectPair {
    /// Null unless the host makes both.
    static std::unique_ptr<HostObjectPair> Create(HostHandle device);

    std::unique_ptr<HostObjectHolder> first;
    std::unique_ptr<HostObjectHolder> second;
};

}  // namespace mmd
