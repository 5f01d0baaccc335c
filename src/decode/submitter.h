#pragma once

#include <cstdint>

#include "gpu/surface_format.h"
#include "services/status.h"

namespace mmd {

struct DecodeSubmission;

/// Submits a decoder's messages to the engine that decodes the stream. One thread at a time uses it.
class Submitter {
public:
    /// What CPU-readable copies of decoded pictures should be like.
    struct IntermediateRequest {
        SurfaceFormat format = SurfaceFormat::NV12;
        /// 0: as large as their targets. 1: scaled to `width` x `height`. 2: the same with a filter.
        uint32_t scalingMode = 0;
        uint32_t width = 0;
        uint32_t height = 0;

        bool HasTargetSize() const { return scalingMode == 0; }
        bool IsFiltered() const { return scalingMode == 2; }
    };

    Submitter() = default;
    Submitter(const Submitter&) = delete;
    Submitter& operator=(const Submitter&) = delete;
    virtual ~Submitter() = default;

    /// Opens a stream of the host's for the engine. If that has a number, sets `streamHandle` to it.
    virtual Status Init(uint32_t& streamHandle) = 0;
    /// Closes the stream. Must be called before the destructor.
    virtual void Release() = 0;

    /// Submits a message. `isPicture` is false for those that open or close a stream.
    virtual Status Submit(const DecodeSubmission& submission, bool isPicture) = 0;
    /// Whether the last submission failed because the host has deferred it. It runs later.
    virtual bool HasRefusedWork() const = 0;
    /// Has the host run deferred submissions. Fails if it still refuses.
    virtual Status SendRefusedWork() = 0;

    // CPU-readable copies of decoded pictures, as in `IntermediateTargets`.
    virtual Status ConfigureIntermediateSurfaces(const IntermediateRequest& request, uint32_t& pitch) = 0;
    virtual Status ResizeIntermediateSurfaces(uint32_t width, uint32_t height) = 0;
    virtual void ReleaseIntermediateSurfaces() = 0;

    /// `external`: targets belong to another component. They get no copies, and no feature changes them.
    virtual Status SetExternalTarget(bool external) = 0;
    /// Says whether to mark submitted targets as decoded, which video processors heed.
    virtual void SetMarkDecoded(bool mark) = 0;
    /// Says whether to tell the host that submitted targets have new contents.
    virtual void SetHostNotify(bool notify) = 0;
};

}  // namespace mmd
