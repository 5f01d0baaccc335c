#pragma once

#include <optional>
#include <span>

#include "encode/first/displays/display_engine.h"
#include "encode/first/displays/display_tables.h"
#include "encode/first/session_base.h"

namespace mmd::first {

/// A stream of what a display shows, with little delay. The engine takes the pictures itself.
class DisplaySession final : public SessionBase {
public:
    struct Request {
        uint32_t width = 0, height = 0;
        DisplayStream stream{};
        uint32_t streamWord = 0;   ///< for the engine
        uint32_t records = 0;      ///< outputs that can wait; 0: as many as usual
        uint32_t pictureWord = 1;  ///< for the engine
    };

    DisplaySession(GpuDevice& device, const Request& request);
    ~DisplaySession() override;

    Status Init() override;
    const DisplayStream& Stream() const { return request_.stream; }
    Status SetParams(EncodeParams params) override;
    /// The start has the engine begin anew with an IDR picture.
    Status Control(uint32_t request) override;

    Status QueryOutputs(size_t& count, std::span<Output> outputs, bool waits) override;
    Status ReleaseOutputs(uint32_t frameId) override;

private:
    bool Validate();
    uint32_t Demand() const;
    Status SendStart();
    Status SendMultiplex();
    Status RequestIdr();

    Request request_;
    std::optional<DisplayEngine> engine_;
};

}  // namespace mmd::first
