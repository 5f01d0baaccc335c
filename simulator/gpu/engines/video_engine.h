#pragma once

#include <cstdint>

namespace sim {

class Work;

/// A video engine of the GPU: decode, JPEG or encode. `Gpu` has one object for each kind (`Gpu::SetEngine`),
/// and gives it one submission at a time. Engines read their commands with the
/// functions of `streams.h`, and access memory only through `Work`, which reports faults.
class VideoEngine {
public:
    virtual ~VideoEngine() = default;

    /// Runs a command buffer. State that is kept for later ones, such as decoders, belongs to the
    /// submission's context: another context may use the same handles for something else.
    virtual void Run(Work& work) = 0;

    /// The context is destroyed: ends everything that was kept for it.
    virtual void CloseContext(uint64_t /*context*/) {}
};

}  // namespace sim
