#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "encode/first/engine/packet_builder.h"

namespace mmd::first {

/// Packets that were recorded in another run, for debugging the engine. They are in numbered files in the
/// current folder: packets (a package), the input picture if there is one, and patches, which say where the
/// package needs addresses and sizes of this run.
class Playback {
public:
    /// `referenceTiling`: that of `Config`, but here only 0 stands for linear references.
    explicit Playback(uint32_t referenceTiling) : referenceTiling_(referenceTiling) {}

    size_t Load(std::span<uint32_t> words, std::vector<PacketAddress>& addresses,
                const EngineBuffers& buffers, const Task& task);
    /// Whether the last package had an input picture, since `ForgetPicture`.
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
