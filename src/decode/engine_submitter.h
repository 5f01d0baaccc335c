#pragma once

#include <span>

#include "decode/decode_environment.h"
#include "decode/submitter.h"
#include "module/gpu_job_context.h"
#include "platform/sync.h"

namespace mmd {

class HwSurface;
class PacketWriter;
class VideoSurface;

/// The common base of the submitters for the decode engine and for the JPEG engine. Opens the host's stream
/// for the engine, submits jobs so that other engines don't use the targets meanwhile, and marks the targets.
class EngineSubmitter : public Submitter {
public:
    ~EngineSubmitter() override;

    Status Init(uint32_t& streamHandle) override;
    void Release() override;

    bool HasRefusedWork() const override { return hasRefusedWork_; }
    Status SendRefusedWork() override;

    Status SetExternalTarget(bool external) override;
    void SetMarkDecoded(bool mark) override { marksDecoded_ = mark; }
    void SetHostNotify(bool notify) override { notifiesHost_ = notify; }

protected:
    EngineSubmitter(const DecodeEnvironment& environment, EngineKind engine);

    /// The writer of the engine's commands, locked.
    platform::Locked<PacketWriter> Writer() const;
    bool IsInitialized() const { return initialized_; }
    bool HasExternalTarget() const { return externalTarget_; }
    uint32_t StreamHandle() const { return stream_.handle; }

    /// Returns the plane whose address the engine wants for a surface, or null if it has no memory yet.
    static const HwSurface* EnginePlane(VideoSurface& surface);
    /// Whether the CPU has locked the target or its copy, so that the engine can't write it.
    static bool IsLockedByCpu(const VideoSurface* target);
    /// Submits the commands that the caller has written since `Writer()->BeginCommands`, as one job. The
    /// engine runs it after other engines are done with `targets`. The caller must have kept the writer
    /// locked since then. `isWritten` says whether all commands were written; if not, drops them, and fails.
    /// Also fails if the host refuses the job.
    ///
    /// `tag` is a `pass_tag`, for tools. `fence` is a buffer that only this job uses, so that it is busy as
    /// long as the job is pending; it may be null.
    Status RunJob(bool isWritten, uint32_t tag, std::span<VideoSurface* const> targets, VideoSurface* fence);
    /// Marks a target as `SetExternalTarget`, `SetMarkDecoded` and `SetHostNotify` say.
    void MarkTarget(VideoSurface& target) const;

    const DecodeEnvironment environment_;

private:
    Status SendCommands(std::span<VideoSurface* const> targets, VideoSurface* fence);

    const EngineKind engine_;
    EngineStream stream_;  ///< the use of the engine's context that the host has opened
    bool initialized_ = false;
    bool hasRefusedWork_ = false;  ///< see `HasRefusedWork`
    bool externalTarget_ = false;  ///< see `SetExternalTarget`
    bool marksDecoded_ = false;    ///< see `SetMarkDecoded`
    bool notifiesHost_ = false;    ///< see `SetHostNotify`
};

}  // namespace mmd
