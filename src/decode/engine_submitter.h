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

/// What submitting to the engine for video and to the one for JPEG have in common: the engine's stream, the
/// turns that engines take at a target, and what is noted about a target.
class EngineSubmitter : public Submitter {
public:
    ~EngineSubmitter() override;

    Status Init(uint32_t& streamHandle) override;
    void Release() override;

    bool IsHeldBack() const override { return isHeldBack_; }
    Status SendHeldBack() override;

    Status SetExternalTarget(bool external) override;
    void SetMarkDecoded(bool mark) override { marksDecoded_ = mark; }
    void SetHostNotify(bool notify) override { notifiesHost_ = notify; }

protected:
    EngineSubmitter(const DecodeEnvironment& environment, EngineKind engine);

    platform::Locked<PacketWriter> Writer() const;
    bool IsInitialized() const { return initialized_; }
    bool HasExternalTarget() const { return externalTarget_; }
    uint32_t StreamHandle() const { return stream_.handle; }

    /// The plane by whose address an engine knows a surface; null when the surface has no memory yet.
    static const HwSurface* EnginePlane(VideoSurface& surface);
    /// The CPU has the surface or its copy.
    static bool IsInHand(const VideoSurface* target);
    /// Lets the engine run the job in the writer's sequence, which its owner keeps until then, once other
    /// engines are done with the targets. Fails when it wasn't written whole, and when the engine doesn't get
    /// it. `tag` tells tools what kind of job it is. `own`: a buffer that no earlier job uses.
    Status RunJob(bool isWritten, uint32_t tag, std::span<VideoSurface* const> targets, VideoSurface* own);
    /// Notes in a target that a picture went there.
    void MarkTarget(VideoSurface& target) const;

    const DecodeEnvironment environment_;

private:
    Status SendCommands(std::span<VideoSurface* const> targets, VideoSurface* own);

    const EngineKind engine_;
    EngineStream stream_;
    bool initialized_ = false;
    bool isHeldBack_ = false;
    bool externalTarget_ = false;
    bool marksDecoded_ = false;
    bool notifiesHost_ = false;
};

}  // namespace mmd
