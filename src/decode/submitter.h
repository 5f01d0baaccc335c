#pragma once

#include <cstdint>

#include "gpu/surface_format.h"
#include "services/status.h"

namespace mmd {

struct DecodeSubmission;

/// Brings a stream's messages to the engine that decodes it. One thread at a time uses it.
class Submitter {
public:
    /// Copies of the pictures that the CPU can read fast.
    struct IntermediateRequest {
        SurfaceFormat format = SurfaceFormat::NV12;
        uint32_t fixedSize = 0;  ///< 0: they are as large as the targets; 2: scaled with a filter
        uint32_t width = 0;
        uint32_t height = 0;
    };

    Submitter() = default;
    Submitter(const Submitter&) = delete;
    Submitter& operator=(const Submitter&) = delete;
    virtual ~Submitter() = default;

    /// Opens the engine's stream. A handle other than 0 is the one that the stream's messages carry.
    virtual Status Init(uint32_t& streamHandle) = 0;
    /// Closes it. Must come before the destructor.
    virtual void Release() = 0;

    /// `isPicture` is false for the messages that open and close a stream.
    virtual Status Submit(const DecodeSubmission& submission, bool isPicture) = 0;
    /// Whether the last submission failed because the host keeps it from the engine. It runs with later work.
    virtual bool IsHeldBack() const = 0;
    /// Asks the host once more to run what it has held back.
    virtual Status SendHeldBack() = 0;

    // What applications read with the CPU: `IntermediateTargets`.
    virtual Status ConfigureIntermediateSurfaces(const IntermediateRequest& request, uint32_t& pitch) = 0;
    virtual Status ResizeIntermediateSurfaces(uint32_t width, uint32_t height) = 0;
    virtual void ReleaseIntermediateSurfaces() = 0;

    /// Pictures go to somebody else's surfaces, which have no copies.
    virtual Status SetExternalTarget(bool external) = 0;
    /// Whether submitted targets are marked as decoded, and whether the host hears of them.
    virtual void SetMarkDecoded(bool mark) = 0;
    virtual void SetHostNotify(bool notify) = 0;
};

}  // namespace mmd
