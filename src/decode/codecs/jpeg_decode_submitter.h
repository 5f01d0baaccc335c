#pragma once

#include "decode/engine_submitter.h"

namespace mmd {

struct JpegPicture;

/// Has Motion JPEG decoded by the engine for JPEG, where a GPU has one. That engine knows no messages: it is
/// programmed with what the picture's message says, and streams need no opening.
class JpegDecodeSubmitter final : public EngineSubmitter {
public:
    explicit JpegDecodeSubmitter(const DecodeEnvironment& environment);

    Status Submit(const DecodeSubmission& submission, bool isPicture) override;

    // There are no copies of these pictures for the CPU; requests are checked all the same.
    Status SetExternalTarget(bool external) override;
    Status ConfigureIntermediateSurfaces(const IntermediateRequest& request, uint32_t& pitch) override;
    Status ResizeIntermediateSurfaces(uint32_t /*width*/, uint32_t /*height*/) override { return Status::Ok; }
    void ReleaseIntermediateSurfaces() override { wantsCopies_ = false; }

private:
    bool WriteJob(const DecodeSubmission& submission, const JpegPicture& picture) const;

    bool wantsCopies_ = false;
};

}  // namespace mmd
