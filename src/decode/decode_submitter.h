#pragma once

#include "decode/decode_submission.h"
#include "decode/engine_submitter.h"
#include "decode/intermediate_targets.h"

namespace mmd {

/// Submits messages and their buffers to the decode engine. Makes CPU-readable copies of pictures on request.
class DecodeSubmitter final : public EngineSubmitter {
public:
    explicit DecodeSubmitter(const DecodeEnvironment& environment);

    Status Submit(const DecodeSubmission& submission, bool isPicture) override;

    Status SetExternalTarget(bool external) override;

    Status ConfigureIntermediateSurfaces(const IntermediateRequest& request, uint32_t& pitch) override;
    Status ResizeIntermediateSurfaces(uint32_t width, uint32_t height) override {
        return copies_.Resize(width, height);
    }
    void ReleaseIntermediateSurfaces() override { copies_.Release(); }

private:
    bool WriteJob(const DecodeSubmission& submission, bool isPicture) const;
    bool WriteBufferCommands(const DecodeSubmission& submission) const;
    bool WriteBufferTable(const DecodeSubmission& submission) const;
    void ReferenceInternalTargets(const DecodeSubmission& submission) const;
    void PadCommands() const;

    IntermediateTargets copies_;
};

}  // namespace mmd
