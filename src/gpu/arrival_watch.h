#pragma once

#include <cstddef>

#include "platform/sync.h"

namespace mmd {

class GpuDevice;
class PacketWriter;

/// Finds out whether the host has lost commands. Direct3D 9 hosts can drop or defer graphics commands
/// silently. While a watch lives, the GPU writes a fence at the end of each `CommandScope` of this thread;
/// the fences show later which scopes it got. The watch holds the graphics lock.
class ArrivalWatch {
public:
    explicit ArrivalWatch(GpuDevice& device);
    ArrivalWatch(const ArrivalWatch&) = delete;
    ArrivalWatch& operator=(const ArrivalWatch&) = delete;
    ~ArrivalWatch();

    /// Returns whether the GPU has got the commands of all these scopes, whether or not it is done with them.
    /// Never waits. Call it once they were submitted.
    bool HasAllArrived() const;

    /// Writes the fence of this thread's watch, if any. `CommandScope` calls it at the end of its sequence.
    static void WriteWatchFence(PacketWriter& writer);

private:
    struct Fences;

    const platform::Locked<Fences> fences_;
    const bool isNeeded_;       ///< false on Direct3D 11, whose hosts report lost commands
    size_t count_ = 0;          ///< fences that this watch has taken: the last ones of the list
    bool hasAllFences_ = true;  ///< false once there was no memory for a fence
};

}  // namespace mmd
