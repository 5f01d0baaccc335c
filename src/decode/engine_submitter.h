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

/// The common base of the submitters for the video engine and for the JPEG engine. Opens the engine's stream,
/// has the host run its commands in step with other engines, and marks targets.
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
    /// Has the engine run the commands of the writer's present sequence, after other engines are done with
    /// the targets. The caller has kept the writer locked since it began the sequence. Fails if the engine
    /// doesn't get them, or if `isWritten` isn't set, as some didn't fit.
    ///
    /// `tag` is a `pass_tag`, for tools. `own`, a buffer that only this job uses, shows whether the job runs.
    Status RunJob(bool isWritten, uint32_t tag, std::span<VideoSurface* const> targets, VideoSurface* own);
    /// Marks a target that has got a picture, as the functions above say.
    void MarkTarget(VideoSurface& target) const;

    const DecodeEnvironment environment_;

private:
    Status SendCommands(std::span<VideoSurface* const> targets, VideoSurface* own);

    const EngineKind engine_;
    EngineStream stream_;  ///< of the host, for the engine
    bool initialized_ = false;
    bool hasRefusedWork_ = false;  ///< see `HasRefusedWork`
    bool externalTarget_ = false;
    bool marksDecoded_ = false;
    bool notifiesHost_ = false;
};

}  // namespace mmd
