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
    /// What applications tell a session besides its parameters: that pictures will come (for displays: to
    /// capture one), and a command that only engines of displays know. Other numbers do nothing.
    enum ControlRequest : uint32_t { kStart = 1, kControl = 4 };

    SessionBase(const SessionBase&) = delete;
    SessionBase& operator=(const SessionBase&) = delete;
    virtual ~SessionBase();

    virtual Status Init() = 0;
    const EncodeParams& Params() const { return values_; }
    /// Macroblocks of a picture, that is of a frame or a field.
    uint32_t Macroblocks() const { return params_.macroblocks; }
    /// Whether the stream can have that temporal layer. `quality` is always 0: no engine has such layers.
    virtual bool HasLayer(uint32_t layer, uint32_t quality) const { return layer == 0 && quality == 0; }
    /// Applies the groups that `params` marks as changed. Like the calls below, returns `Busy` if the
    /// application must release outputs first.
    virtual Status SetParams(EncodeParams params) = 0;
    virtual Status Control(uint32_t request) = 0;

    /// Writes the outputs that are ready and their number, the oldest first; without `outputs`, only counts
    /// them. `waits`: blocks until there is one, unless no picture is pending.
    virtual Status QueryOutputs(size_t& count, std::span<Output> outputs, bool waits) = 0;
    /// Releases the outputs of all pictures up to this one: the application has finished with their data.
    virtual Status ReleaseOutputs(uint32_t frameId) = 0;

protected:
    explicit SessionBase(GpuDevice& device) : device_(device), config_(device.Get<Config>()) {}
    /// Sets the initial parameters. The engine gets all groups that the session has.
    void SetDefaults() {
        values_.SetDefaults(params_);
        sent_ = SentConfig(~values_.changed);
        values_.changed = 0;
    }
    /// The parameters, with the groups marked as changed that the engine has yet to get.
    EncodeParams DueParams() const {
        EncodeParams due = values_;
        due.changed = sent_.Due();
        return due;
    }
    /// Opens the engine for the session. `demand`: how high its clocks must be (`VideoLoadTracker`).
    Status OpenStream(EngineKind engine, uint32_t demand);

    GpuDevice& device_;
    const Config& config_;
    ModeCaps caps_;        ///< what the engine can do
    ParamContext params_;  ///< on which the parameters depend
    EncodeParams values_;  ///< the parameters, as the application has set them
    SentConfig sent_;      ///< which `ParamGroup`s of them the engine has got
    std::optional<EncodeStream> stream_;
};

}  // namespace mmd::first
