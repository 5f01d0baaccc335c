#pragma once

#include <cstdint>
#include <memory>

#include "decode/decode_environment.h"
#include "decode/submitter.h"
#include "module/gpu_job_context.h"

namespace mmd {

class PacketWriter;
class VideoSurface;

/// Copies of decoded pictures that the CPU can read fast, in a size and a format of the application's choice.
/// Whoever locks a target gets its copy. The copies take turns in a pool of surfaces or have one each, as the
/// settings have it.
class IntermediateTargets {
public:
    using Request = Submitter::IntermediateRequest;

    /// `engine` writes the pictures.
    IntermediateTargets(const DecodeEnvironment& environment, EngineKind engine)
        : tools_{environment, engine} {}

    /// Whether copies may have this format. Newer GPUs have no program for three planes.
    static bool CanWrite(GpuDevice& device, SurfaceFormat format);

    /// `pitch` is that of the copies, in bytes; unchanged while they have the size of their targets.
    Status Configure(const Request& request, uint32_t& pitch);
    /// For copies without a size of their own: the targets to come are of another size.
    Status Resize(uint32_t width, uint32_t height);
    void Release();
    /// No copies of the pictures to come.
    void Stop() { isActive_ = false; }
    bool IsActive() const { return isActive_; }

    /// Before the engine writes `target`: the copy that there is goes. `hasFields` as in `DecodeSubmission`.
    Status Renew(VideoSurface& target, bool hasFields);
    /// Copies the picture that the engine was told to write. Otherwise the first lock does.
    Status Copy(VideoSurface& target);

private:
    struct Tools {
        DecodeEnvironment environment;
        EngineKind engine;

        platform::Locked<PacketWriter> EngineWriter() const;
        /// The engine and the copies wait for each other.
        bool KeepsOrder() const;
    };
    struct Pool;
    class PoolTurn;
    class Picture;

    bool IsShared() const;
    Status CreatePool();
    void ReleasePool();

    const Tools tools_;
    Request request_;
    bool isActive_ = false;
    std::shared_ptr<Pool> pool_;  // targets outlive it
};

}  // namespace mmd
