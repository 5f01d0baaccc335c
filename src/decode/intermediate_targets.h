#pragma once

#include <cstdint>
#include <memory>

#include "decode/decode_environment.h"
#include "decode/submitter.h"
#include "module/gpu_job_context.h"

namespace mmd {

class PacketWriter;
class VideoSurface;

/// Makes CPU-readable copies of decode targets, for applications that read pictures themselves: the CPU reads
/// GPU memory slowly, and applications may want another format or size. When an application locks a target,
/// it gets the copy (`CpuPicture`); when it unlocks the target, the copy is dropped. The graphics engine
/// makes the copy when the picture has been submitted, or else at the lock. `DecodeConfig::IntermediateMode`
/// says where copies lie: in a pool of surfaces that all targets share, or in a surface for each target.
/// "Intermediate" surfaces or targets are these copies, in all names.
class IntermediateTargets {
public:
    using Request = Submitter::IntermediateRequest;

    /// `engine` is the one that writes the pictures.
    IntermediateTargets(const DecodeEnvironment& environment, EngineKind engine)
        : tools_{environment, engine} {}

    /// Whether copies can have this format. Newer GPUs have no program that writes YV12.
    static bool CanWrite(GpuDevice& device, SurfaceFormat format);

    /// Starts making copies like `request`. Sets `pitch` to that of the copies, in bytes, but leaves it if
    /// they will be as large as their targets, whose size isn't known yet.
    Status Configure(const Request& request, uint32_t& pitch);
    /// Prepares for targets of another size. Does nothing if copies don't have the size of their targets.
    Status Resize(uint32_t width, uint32_t height);
    /// Ends the copies, and releases the pool.
    void Release();
    /// Makes no copies of later pictures, but keeps those that exist.
    void Stop() { isActive_ = false; }
    bool IsActive() const { return isActive_; }

    /// Drops the copy of a target's last picture. Call it before the engine writes the next one, which may be
    /// a field, or interlaced, if `hasFields` is set.
    Status Renew(VideoSurface& target, bool hasFields);
    /// Copies a picture that has been submitted. Without this call, the application's lock does it.
    Status Copy(VideoSurface& target);

private:
    /// What both this class and the copies of single targets use.
    struct Tools {
        DecodeEnvironment environment;
        EngineKind engine;

        platform::Locked<PacketWriter> EngineWriter() const;
    };
    struct Pool;
    class PoolLock;
    class Picture;

    bool IsShared() const;
    Status CreatePool();
    void ReleasePool();

    const Tools tools_;
    Request request_;  ///< what copies should be like
    bool isActive_ = false;
    /// Null without `IntermediateMode::Shared`. Targets, which may live longer, have weak pointers to it.
    std::shared_ptr<Pool> pool_;
};

}  // namespace mmd
