#pragma once

#include "module/gpu_job_context.h"
#include "services/driver_escapes.h"

namespace mmd {

/// The job contexts of both hosts: when the host makes a context and when it ends, the power state behind it,
/// and the fences of its streams.
class HostGpuContext : public GpuJobContext {
public:
    Status Open(const EngineRequest& request, EngineStream& stream) final;
    void Close(const EngineStream& stream) final;
    bool IsReachable() const final { return form_ != ContextForm::None || kind_ == EngineKind::Graphics; }

    void FlushEngineValues() final;

    uint32_t ClearWorkload(const EngineStream& stream) const final;
    Status QueryEngineWords(uint32_t& first, uint32_t& second) const final;
    uint32_t SendEscape(uint32_t code, std::span<const std::byte> input,
                        std::span<std::byte> output) const final;

protected:
    /// What a host's contexts for a kind of engine are like.
    enum class ContextForm : uint8_t {
        None,     ///< the host's own stream, or engines that the host has no contexts for
        Plain,    ///< there is no more to them
        Encoder,  ///< the opener brings its power state
        Powered,  ///< the library asks for a power state
    };

    HostGpuContext(GpuDevice& device, EngineKind kind, ContextForm form)
        : GpuJobContext(device, kind), form_(form) {}

    bool IsJpeg() const { return kind_ == EngineKind::Jpeg || kind_ == EngineKind::NewJpeg; }
    /// Commands for an engine without a context would run on the graphics engine.
    bool HasStream() const { return kind_ == EngineKind::Graphics || context_ != 0; }
    /// Whether the fences of the engine's streams are the library's to count.
    bool IsTracked() const;
    /// Each host's driver wants the load and the stream's handle in an order of its own.
    uint32_t SendWorkload(const EngineStream& stream, uint32_t first, uint32_t second) const;
    /// What the power state adds to the flags of the context.
    uint32_t PowerFlags() const;
    /// Destructors need it while the host's part is still there.
    void DestroyContext();

    /// The host's number of the engine.
    virtual uint32_t HostEngine() const = 0;
    /// Whether a use of the context is a stream that the driver has to know.
    virtual bool NeedsStream(bool first) const = 0;
    /// 0 when the host refuses.
    virtual HostHandle MakeContext(const EngineRequest& request, uint32_t flags) = 0;
    virtual void EndContext() = 0;
    /// Both follow when the first use opens: a context has been made, and then its stream. If the latter
    /// fails, neither stays.
    virtual void OnContextMade() {}
    virtual Status OnFirstStreamOpen() { return Status::Ok; }
    /// False when the host refuses.
    virtual bool MakeFence(uint32_t value, uint32_t flags, HostHandle& syncObject) = 0;
    virtual void EndFence(HostHandle syncObject) = 0;
    /// Whether a driver that counts the fences may hear that a stream ends. What it doesn't hear ends with
    /// the context.
    virtual bool MayCloseFence(bool /*last*/) { return IsContextHealthy(); }
    /// The values whose bits `mask` has. False without a way to send them.
    virtual bool SendEngineValues(const uint32_t* values, uint32_t mask) = 0;
    /// How escapes name the engine, or one of its streams.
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

    uint32_t powerState_ = 0;  ///< of the context; 0 where the driver has none
};

}  // namespace mmd
