/*
 * Each client owns an analysis session that `Create` opens, and `Run` passes commands to it only
 * in the states that allow them.
 */
#pragma once

#include <memory>

#include "encode/newer/analysis_session.h"
#include "encode/newer/commands/property_handler.h"

namespace mmd {

/// Executes the commands of `EncoderInterface::Analysis`, whose sessions are `AnalysisSession`s.
class AnalysisHandler final : public PropertyHandler {
public:
    explicit AnalysisHandler(GpuDevice& device);

private:
    struct AnalysisClient final : Client {
        PropertySession& Session() override { return *session; }

        // `Create` fills this before it returns the client, as `Session` dereferences it
        // unchecked.
        std::unique_ptr<AnalysisSession> session;
    };

    // Minor version 0 passes with any major one; otherwise only 1.2 does.
    bool AcceptsVersion(uint16_t major, uint16_t minor) const override;
    std::unique_ptr<Client> Create(Request request) override;
    ClientStatus Run(PropertyCommand number, Client& client, ClientRecord command) override;
    ClientStatus DescribeOutput(const AnalysisClient& client, ClientRecord command) const;

    GpuDevice& device_;
};

}  // namespace mmd
