#pragma once

#include "decode/engine_submitter.h"

namespace mmd {

struct JpegPicture;

/// Submits Motion JPEG pictures to the GPU's JPEG engine, if it has one. Unlike the video engine, this one
/// can't read the decoder's messages: the submitter reads them, and programs the engine's registers. Messages
/// that open or close a stream are ignored, since the engine keeps nothing from picture to picture.
class JpegDecodeSubmitter final : public EngineSubmitter {
public:
    explicit JpegDecodeSubmitter(const DecodeEnvironment& environment);

    Status Submit(const DecodeSubmission& submission, bool isPicture) override;

    // Pictures of this engine have no CPU-readable copies. Requests are checked, but have no effect.
    Status SetExternalTarget(bool external) override;
    Status ConfigureIntermediateSurfaces(const IntermediateRequest& request, uint32_t& pitch) override;
    Status ResizeIntermediateSurfaces(uint32_t /*width*/, uint32_t /*height*/) override { return Status::Ok; }
    void ReleaseIntermediateSurfaces() override { wantsCopies_ = false; }

private:
    bool WriteJob(const DecodeSubmission& submission, const JpegPicture& picture) const;

    bool wantsCopies_ = false;  ///< the application has asked for CPU-readable copies
};

}  // namespace mmd
