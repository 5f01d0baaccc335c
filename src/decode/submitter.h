#pragma once

#include <cstdint>

#include "gpu/surface_format.h"
#include "services/status.h"

namespace mmd {

struct DecodeSubmission;

/// Submits a decoder's messages to the engine that decodes the stream. Only one thread at a time may call it.
class Submitter {
public:
    /// What CPU-readable copies of decoded pictures should be like.
    struct IntermediateRequest {
        /// How copies get their size, by the application's numbers. Any other number is as `kScaled`.
        enum ScalingMode : uint32_t { kTargetSize = 0, kScaled = 1, kScaledWithFilter = 2 };

        SurfaceFormat format = SurfaceFormat::NV12;
        uint32_t scalingMode = kTargetSize;
        uint32_t width = 0;  ///< of the copies, unless they are as large as their targets
        uint32_t height = 0;

        bool HasTargetSize() const { return scalingMode == kTargetSize; }
        bool IsFiltered() const { return scalingMode == kScaledWithFilter; }
    };

    Submitter() = default;
    Submitter(const Submitter&) = delete;
    Submitter& operator=(const Submitter&) = delete;
    virtual ~Submitter() = default;

    /// Has the host open a stream for the engine. Sets `streamHandle` to the host's number for it, if any.
    virtual Status Init(uint32_t& streamHandle) = 0;
    /// Closes the stream. Must be called before the destructor.
    virtual void Release() = 0;

    /// Submits a message. `isPicture` is false for those that open or close a stream.
    virtual Status Submit(const DecodeSubmission& submission, bool isPicture) = 0;
    /// Whether the host refused the job of the last `Submit`. The job is kept, and `SendRefusedWork` runs it.
    virtual bool HasRefusedWork() const = 0;
    /// Has the host run the jobs that it has refused so far. Fails if it still refuses.
    virtual Status SendRefusedWork() = 0;

    // CPU-readable copies of decoded pictures (`IntermediateTargets`). `pitch` becomes theirs, in bytes.
    virtual Status ConfigureIntermediateSurfaces(const IntermediateRequest& request, uint32_t& pitch) = 0;
    virtual Status ResizeIntermediateSurfaces(uint32_t width, uint32_t height) = 0;
    virtual void ReleaseIntermediateSurfaces() = 0;

    /// `external`: the targets belong to another component. They get no CPU-readable copies, and video
    /// processors leave their pictures as they are. Only tests call this.
    virtual Status SetExternalTarget(bool external) = 0;
    /// Says whether `Submit` marks targets as decoded. Video processors treat decoded pictures differently.
    virtual void SetMarkDecoded(bool mark) = 0;
    /// Says whether `Submit` tells the host that targets have new contents.
    virtual void SetHostNotify(bool notify) = 0;
};

}  // namespace mmd
