#pragma once

#include <cstdint>
#include <memory>

#include "decode/decode_environment.h"
#include "decode/submitter.h"
#include "module/gpu_job_context.h"

namespace mmd {

class PacketWriter;
class VideoSurface;

/// CPU-readable copies of decode targets, for applications that read pictures themselves: the CPU reads GPU
/// memory slowly, and wants another format or size. Locking a target gives the copy (`CpuPicture`), which a
/// graphics pass makes after the picture's submission or at the lock; unlocking drops it. By
/// `DecodeConfig::IntermediateMode`, copies lie in a pool that all targets share, or in a surface for each.
class IntermediateTargets {
public:
    using Request = Submitter::IntermediateRequest;

    /// `engine` is the one that writes the pictures.
    IntermediateTargets(const DecodeEnvironment& environment, EngineKind engine)
        : tools_{environment, engine} {}

    /// Whether copies can have this format. Newer GPUs have no program that writes YV12.
    static bool CanWrite(GpuDevice& device, SurfaceFormat format);

    /// Starts making copies like `request`. If that gives their size, sets `pitch` to theirs, in bytes.
    Status Configure(const Request& request, uint32_t& pitch);
    /// Prepares for targets of another size. Does nothing if `request` gives the size of copies.
    Status Resize(uint32_t width, uint32_t height);
    void Release();
    /// Makes no copies of later pictures.
    void Stop() { isActive_ = false; }
    bool IsActive() const { return isActive_; }

    /// Drops the copy of a target's last picture, before the engine writes the next one.
    Status Renew(VideoSurface& target, bool hasFields);
    /// Copies a picture once it has been submitted. Without this call, the application's lock does it.
    Status Copy(VideoSurface& target);

private:
    struct Tools {
        DecodeEnvironment environment;
        EngineKind engine;

        platform::Locked<PacketWriter> EngineWriter() const;
        bool WaitsForCopies() const;
    };
    struct Pool;
    class PoolLock;
    class Picture;

    bool IsShared() const;
    Status CreatePool();
    void ReleasePool();

    const Tools tools_;
    Request request_;
    bool isActive_ = false;
    /// Only with `IntermediateMode::Shared`. Targets, which may live longer, have weak pointers to it.
    std::shared_ptr<Pool> pool_;
};

}  // namespace mmd
