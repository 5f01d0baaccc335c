#pragma once

#include <cstddef>

#include "platform/sync.h"

namespace mmd {

class GpuDevice;
class PacketWriter;

/// Direct3D 9 hosts can drop graphics commands, or hold them back, without a word. This finds out about what
/// the thread writes in scopes while it lives: the GPU writes a mark at the end of each. It keeps the
/// graphics lock.
class ArrivalWatch {
public:
    explicit ArrivalWatch(GpuDevice& device);
    ArrivalWatch(const ArrivalWatch&) = delete;
    ArrivalWatch& operator=(const ArrivalWatch&) = delete;
    ~ArrivalWatch();

    /// Whether the GPU has got everything. Waits for nothing. Not before the submission.
    bool HasAllArrived() const;

    /// A scope calls it before it ends.
    static void MarkScope(PacketWriter& writer);

private:
    struct Fences;

    const platform::Locked<Fences> fences_;
    const bool isNeeded_;  ///< not on Direct3D 11, which tells
    size_t count_ = 0;     ///< of its own marks, the last ones
    bool isWhole_ = true;  ///< there was memory for all
};

}  // namespace mmd
