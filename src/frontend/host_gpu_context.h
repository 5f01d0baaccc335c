#pragma once

#include "module/gpu_job_context.h"
#include "services/driver_escapes.h"

namespace mmd {

/// What the job contexts of both hosts share: the way by which commands reach an engine.
///   - A use, or stream, lasts from `Open` to `Close`. Several can use an engine at the same time.
///   - The host's context for the engine exists while there are uses.
///   - A fence tells the driver which use a job belongs to, if it has to know (`NeedsFence`). The fence's
///     number and handle are the use's `EngineStream`.
/// Derived classes make the calls of their host: for the first use `MakeContext`, `OnContextMade`,
/// `MakeFence` (if the library counts the fences) and `OnFirstStreamOpen`; for others only `MakeFence`.
class HostGpuContext : public GpuJobContext {
public:
    /// Begins a use, and fills in its `stream`. After a failure nothing of it remains.
    Status Open(const EngineRequest& request, EngineStream& stream) final;
    void Close(const EngineStream& stream) final;
    /// Whether commands can reach the engine.
    bool IsReachable() const final { return form_ != ContextForm::None || kind_ == EngineKind::Graphics; }

    /// Sends the hints about the engine's next work (`EngineValues`) that have changed since the last call.
    void FlushEngineValues() final;

    /// Ends the request for clocks that `SendWorkload` has made.
    uint32_t ClearWorkload(const EngineStream& stream) const final;
    /// Reads the load and the stream's handle that `SendWorkload` has set, in the same order. Applications
    /// with encoders ask for them.
    Status QueryEngineWords(uint32_t& first, uint32_t& second) const final;
    uint32_t SendEscape(uint32_t code, std::span<const std::byte> input,
                        std::span<std::byte> output) const final;

protected:
    /// What the host's context for a kind of engine needs.
    enum class ContextForm : uint8_t {
        /// There is no context: graphics uses the host's own one, and this host has none for other kinds.
        None,
        Plain,               ///< no power state
        Encoder,             ///< the power state comes with the `EngineRequest`
        RequestsPowerState,  ///< the library requests a power state
    };

    HostGpuContext(GpuDevice& device, EngineKind kind, ContextForm form)
        : GpuJobContext(device, kind), form_(form) {}

    bool IsJpeg() const { return kind_ == EngineKind::Jpeg || kind_ == EngineKind::NewJpeg; }
    /// Whether there is a host's context for the engine; graphics has the device's own. Without one, the host
    /// would run the commands on the graphics engine.
    bool HasContext() const { return kind_ == EngineKind::Graphics || context_ != 0; }
    /// Whether the library counts the engine's fences itself. Else the kernel-mode driver does.
    bool IsTracked() const;
    /// Tells the driver how much work the stream will do, so that it chooses suitable clocks. `first` and
    /// `second` are load and stream's handle on Direct3D 9, but handle and load on Direct3D 11.
    uint32_t SendWorkload(const EngineStream& stream, uint32_t first, uint32_t second) const;
    /// Bits of the context's power state in the host's flags.
    uint32_t PowerFlags() const;
    /// Ends power state and context. Derived destructors call it, because it needs their functions.
    void DestroyContext();

    /// The host's number for the engine.
    virtual uint32_t HostEngine() const = 0;
    /// Whether this use of the context needs a fence of its own.
    virtual bool NeedsFence(bool isFirstUse) const = 0;
    /// Makes the host's context. Returns 0 if the host refuses.
    virtual HostHandle MakeContext(const EngineRequest& request, uint32_t flags) = 0;
    virtual void EndContext() = 0;
    /// Called when the first use has made the context, and then when it has its fence. If the second function
    /// fails, fence and context end again.
    virtual void OnContextMade() {}
    virtual Status OnFirstStreamOpen() { return Status::Ok; }
    /// Makes a fence with the number `value`. Returns false if the host refuses.
    virtual bool MakeFence(uint32_t value, uint32_t flags, HostHandle& syncObject) = 0;
    virtual void EndFence(HostHandle syncObject) = 0;
    /// Whether the driver may be told that a stream has ended, if it counts the fences. Not while the GPU
    /// hangs: the fence then ends with the context.
    virtual bool MayCloseFence(bool /*last*/) { return IsContextHealthy(); }
    /// Sends a value for each bit of `mask`. Returns false if the host can't.
    virtual bool SendEngineValues(const uint32_t* values, uint32_t mask) = 0;
    /// What an escape carries so that the driver knows the engine, or one of its streams.
    virtual EscapeOptions NameEngine() const = 0;
    virtual EscapeOptions NameStream(HostHandle syncObject) const = 0;

    const ContextForm form_;

private:
    uint32_t FlagsFor(const EngineRequest& request) const;
    Status CreateContext(const EngineRequest& request);
    Status TakePowerState();
    void ReleasePowerState();
    Status OpenStream(const EngineRequest& request, EngineStream& stream);
    void EndStream(const EngineStream& stream, bool last);
    Status CreateFence(uint32_t flags, EngineStream& stream);

    uint32_t powerState_ = 0;  ///< handle of the context's power state; 0: it has none
};

}  // namespace mmd
