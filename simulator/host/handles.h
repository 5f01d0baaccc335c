#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <unordered_map>
#include <utility>

#include "mmd/host_interface.h"

namespace sim {

using mmd::HostHandle;

/// What a handle identifies. Each kind has its own range of numbers, so that a handle of the wrong kind is
/// found out.
enum class HandleKind : uint32_t {
    Device = 1,
    Resource,
    Allocation,
    Context,
    SyncObject,
    Object,
};

/// Some records have only 32 bits for a handle, and get its lower half, which is unique as well.
constexpr uint32_t ShortNameOf(HostHandle handle) { return static_cast<uint32_t>(handle); }
constexpr HostHandle HandleOf(uint32_t shortName) {
    constexpr HostHandle kUpperHalf = 0x7F35;  // handles look like addresses, which don't fit into 32 bits
    return shortName == 0 ? 0 : kUpperHalf << 32 | shortName;
}

constexpr HostHandle MakeHandle(HandleKind kind, uint32_t number) {
    return HandleOf(static_cast<uint32_t>(kind) << 28 | number);
}

/// "0x7f3520000001 (resource)", for messages.
std::string Describe(HostHandle handle);

/// A surface: a resource of the host, and the surface's index in it.
struct SurfaceHandle {
    HostHandle resource = 0;
    uint32_t subresource = 0;

    explicit operator bool() const { return resource != 0; }
    auto operator<=>(const SurfaceHandle&) const = default;
};

/// Objects of one kind by their handles. Handles are never reused, and objects never move in memory.
template <typename Thing, HandleKind kKind>
class HandleTable {
public:
    HostHandle Add(Thing thing) {
        const HostHandle handle = MakeHandle(kKind, ++last_);
        things_.emplace(handle, std::move(thing));
        return handle;
    }
    Thing* Find(HostHandle handle) {
        const auto found = things_.find(handle);
        return found == things_.end() ? nullptr : &found->second;
    }
    void Remove(HostHandle handle) { things_.erase(handle); }

    size_t Size() const { return things_.size(); }
    auto begin() { return things_.begin(); }
    auto end() { return things_.end(); }

private:
    std::unordered_map<HostHandle, Thing> things_;
    uint32_t last_ = 0;
};

}  // namespace sim
