#pragma once

#include <optional>
#include <span>

#include "encode/h264first/display_engine.h"
#include "encode/h264first/display_tables.h"
#include "encode/h264first/encode_params.h"
#include "encode/h264first/engine_use.h"

namespace mmd {

/// A stream of what a display shows, with little delay. The engine takes the pictures itself.
class QorTsSession {
public:
    struct Request {
        uint32_t width = 0, height = 0;
        DisplayStream stream{};
        uint32_t streamWord = 0;   ///< for the engine
        uint32_t records = 0;      ///< outputs that can wait; 0: as many as usual
        uint32_t pictureWord = 1;  ///< for the engine
    };

    QorTsSession(MmdDeviceBase& device, const Request& request);
    QorTsSession(const QorTsSession&) = delete;
    QorTsSession& operator=(const QorTsSession&) = delete;
    ~QorTsSession();

    Status Init();
    const Request& GetRequest() const { return request_; }
    const EncodeParams& Params() const { return values_; }
    Status SetParams(EncodeParams params);
    /// Has the engine begin anew with an IDR picture.
    Status RequestIdr();
    Status SendControl();

    Status QueryOutputs(size_t& count, std::span<DisplayOutput> outputs) {
        return engine_ ? engine_->QueryOutputs(count, outputs) : Status::Failed;
    }
    void ReleaseOutputs(uint32_t frameId) { engine_->Retire(frameId); }

private:
    bool Validate();
    uint32_t Demand() const;
    Status SendStart();
    Status SendMultiplex();

    MmdDeviceBase& device_;
    const QorEncodeConfig& config_;
    Request request_;
    EncoderCaps::Block caps_{};
    ParamContext params_;
    EncodeParams values_;
    EngineUse use_;
    std::optional<QorDisplayEngine> engine_;
};

}  // namespace mmd
