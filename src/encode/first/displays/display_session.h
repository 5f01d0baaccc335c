#pragma once

#include <optional>
#include <span>

#include "encode/first/displays/display_engine.h"
#include "encode/first/displays/display_tables.h"
#include "encode/first/session_base.h"

namespace mmd::first {

/// A session that encodes what a display shows, for a wireless display. The engine captures the pictures
/// itself, so applications only start it, and take outputs.
class DisplaySession final : public SessionBase {
public:
    /// The stream, from an `EncodeDisplayRequest`.
    struct Request {
        uint32_t width = 0, height = 0;
        DisplayStream stream{};
        uint32_t streamWord = 0;  ///< passed on to the engine, like `pictureWord`
        uint32_t records = 0;     ///< outputs that may wait for the application; 0: default
        uint32_t pictureWord = 1;
    };

    DisplaySession(GpuDevice& device, const Request& request);
    ~DisplaySession() override;

    Status Init() override;
    const DisplayStream& Stream() const { return request_.stream; }
    Status SetParams(EncodeParams params) override;
    /// With `kStart`, the engine captures a picture, as an IDR picture.
    Status Control(uint32_t request) override;

    Status QueryOutputs(size_t& count, std::span<Output> outputs, bool waits) override;
    Status ReleaseOutputs(uint32_t frameId) override;

private:
    bool Validate();
    uint32_t Demand() const;
    Status SendStart();
    Status SendMultiplex();
    Status SetAudio(uint32_t audio);
    Status RequestIdr();

    Request request_;
    std::optional<DisplayEngine> engine_;
};

}  // namespace mmd::first
