#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "encode/first/engine/task.h"
#include "encode/first/settings/config.h"
#include "encode/first/settings/encode_params.h"
#include "encode/framework/encode_stream.h"
#include "encode/framework/sent_config.h"
#include "module/device_base.h"
#include "services/status.h"

namespace mmd::first {

/// A session of the first encode engine, as far as commands needn't know what it encodes.
class SessionBase {
public:
    /// What applications tell a session beside its parameters. Those that it doesn't know change nothing.
    enum ControlRequest : uint32_t { kStart = 1, kControl = 4 };

    SessionBase(const SessionBase&) = delete;
    SessionBase& operator=(const SessionBase&) = delete;
    virtual ~SessionBase();

    virtual Status Init() = 0;
    const EncodeParams& Params() const { return values_; }
    uint32_t Macroblocks() const { return params_.macroblocks; }
    /// Whether the stream could have such a layer.
    virtual bool HasLayer(uint32_t layer, uint32_t quality) const { return layer == 0 && quality == 0; }
    /// `Busy` here and below: the application must release outputs first.
    virtual Status SetParams(EncodeParams params) = 0;
    virtual Status Control(uint32_t request) = 0;

    /// What is ready, the oldest first; without `outputs` it is only counted.
    virtual Status QueryOutputs(size_t& count, std::span<Output> outputs, bool waits) = 0;
    /// The application is done with all outputs up to this one.
    virtual Status ReleaseOutputs(uint32_t frameId) = 0;

protected:
    explicit SessionBase(GpuDevice& device) : device_(device), config_(device.Get<Config>()) {}
    void SetDefaults() {
        values_.SetDefaults(params_);
        sent_ = SentConfig(~values_.changed);
        values_.changed = 0;
    }
    /// The parameters with those groups as changed that the engine has yet to get.
    EncodeParams DueParams() const {
        EncodeParams due = values_;
        due.changed = sent_.Due();
        return due;
    }
    /// Where settings keep everything from the engines, the stream stays closed.
    Status OpenStream(EngineKind engine, uint32_t demand);

    GpuDevice& device_;
    const Config& config_;
    ModeCaps caps_;
    ParamContext params_;
    EncodeParams values_;
    SentConfig sent_;  ///< by groups of them
    std::optional<EncodeStream> stream_;
};

}  // namespace mmd::first
