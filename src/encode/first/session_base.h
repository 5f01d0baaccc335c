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

/// What all sessions of the first encode engine have in common, so that commands needn't know what they
/// encode: the application's pictures (`Session`) or a display (`DisplaySession`).
class SessionBase {
public:
    /// What applications can tell a session besides its parameters. Other numbers do nothing.
    enum ControlRequest : uint32_t {
        kStart = 1,   ///< raises the clocks for pictures that will come; with displays, captures a picture
        kControl = 4  ///< passed on to the engines of displays
    };

    SessionBase(const SessionBase&) = delete;
    SessionBase& operator=(const SessionBase&) = delete;
    virtual ~SessionBase();

    virtual Status Init() = 0;
    const EncodeParams& Params() const { return params_; }
    /// Macroblocks of a picture, that is of a frame or a field.
    uint32_t Macroblocks() const { return context_.macroblocks; }
    /// Whether the stream can have that temporal layer. `quality` must be 0: no engine has layers of quality.
    virtual bool HasLayer(uint32_t layer, uint32_t quality) const { return layer == 0 && quality == 0; }
    /// Applies the groups that `params` marks as changed. Like the calls below, returns `Busy` if the
    /// application must release outputs first.
    virtual Status SetParams(EncodeParams params) = 0;
    /// `request`: a `ControlRequest`.
    virtual Status Control(uint32_t request) = 0;

    /// Writes the outputs that are ready and their number, the oldest first; without `outputs`, only counts
    /// them. `waits`: blocks until there is one, unless no picture is pending.
    virtual Status QueryOutputs(size_t& count, std::span<Output> outputs, bool waits) = 0;
    /// Releases the outputs of all pictures up to this one: the application has finished with their data.
    virtual Status ReleaseOutputs(uint32_t frameId) = 0;

protected:
    explicit SessionBase(GpuDevice& device) : device_(device), config_(device.Get<Config>()) {}
    /// Sets the initial parameters. All groups that the session has are due for the engine.
    void SetDefaults() {
        params_.SetDefaults(context_);
        sent_ = SentConfig(/*unneeded=*/~params_.changed);
        params_.changed = 0;
    }
    /// The parameters, with the groups marked as changed that the engine has yet to get.
    EncodeParams DueParams() const {
        EncodeParams due = params_;
        due.changed = sent_.Due();
        return due;
    }
    /// Opens the engine for the session. `demand`: the clocks that it needs, from 0 to 4 for the highest.
    Status OpenStream(EngineKind engine, uint32_t demand);

    GpuDevice& device_;
    const Config& config_;
    ModeCaps caps_;         ///< what the engine can do
    ParamContext context_;  ///< properties of the session on which its parameters depend
    EncodeParams params_;   ///< as the application has set them
    SentConfig sent_;       ///< `ParamGroup`s that the engine has got, and those that are due
    std::optional<EncodeStream> stream_;
};

}  // namespace mmd::first
