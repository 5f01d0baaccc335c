#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "encode/first/engine/packet_builder.h"

namespace mmd::first {

/// Packets that were recorded in another run, from numbered files in the current folder. They go to the
/// engine in place of the library's own, once they name this run's memory.
class Playback {
public:
    explicit Playback(uint32_t referenceTiling) : referenceTiling_(referenceTiling) {}

    /// Reads the next package, and into the task's picture what was recorded with it. The number of dwords;
    /// 0 leaves the package for the next time.
    size_t Load(std::span<uint32_t> words, std::vector<PacketAddress>& addresses,
                const EngineBuffers& buffers, const Task& task);
    /// Whether the last package came with a picture.
    bool HadPicture() const { return hadPicture_; }
    void ForgetPicture() { hadPicture_ = false; }

private:
    struct Package;

    std::string NameOf(const char* kind) const;
    bool LoadPicture(const InputPicture& picture);
    bool ApplyPatches(const Package& package) const;
    bool ApplyPatch(const Package& package, uint32_t type, std::span<const uint32_t> operands) const;

    const uint32_t referenceTiling_;
    uint32_t number_ = 1;
    bool hadPicture_ = false;
};

}  // namespace mmd::first
