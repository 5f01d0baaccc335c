#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <type_traits>

#include "capability/decision_basis.h"
#include "capability/engine/capability_engine.h"
#include "capability/provider_answers.h"
#include "module/tracked_object.h"
#include "platform/sync.h"
#include "services/status.h"

namespace mmd {

class ActivityList;
class IdleWatch;
struct Dx11StreamDescriptor;
struct GpuFacts;
struct ComposingReport;
struct PictureDescription;
struct StreamDescriptor;
struct UserChoices;

/// How requests reach the capability engine: at once, or on a worker.
enum class RequestMode : uint32_t { Threaded = 2, Direct = 3 };

/// What an adapter knows of video quality: keeps the capability engine, tells it of devices, streams and
/// events, and answers everybody's questions about features. Any thread may use it; one at a time reaches the
/// engine.
///
/// On some GPUs a worker tells the engine, so that decoders don't wait for decisions. It has no status to
/// give back: then every request succeeds.
class QualityManager : public TrackedObject, private CapabilityEngine::Listener {
public:
    QualityManager();
    ~QualityManager() override;

    Status Initialize(AdapterCore& adapter);
    void Shutdown();
    /// Newer GPUs have that engine, others the `UseCaseEngine`.
    static bool UsesBandwidthEngine(const AdapterCore& adapter);

    /// Lives during a blit: for its thread those modes run that ran before or were decided on for what it
    /// shows, whatever others need.
    class ScopedModes;

    /// A feature's modes: those that run now, that may run now, and that the GPU can run at all. A capability
    /// provider has a say in the answer. Without an engine nothing runs.
    uint32_t QueryCurrent(VqFeature feature) const { return Query(feature, Current(), false); }
    uint32_t QueryAvailable(VqFeature feature) const { return Query(feature, available_, true); }
    uint32_t QuerySupported(VqFeature feature) const { return Query(feature, supported_, true); }
    /// Whether one of these modes runs now.
    bool IsOn(VqFeature feature, uint32_t modes = 1) const { return (QueryCurrent(feature) & modes) != 0; }
    /// The provider's answer for modes that the caller puts together: whether they may run, or do.
    uint32_t AskProvider(uint32_t providerId, uint32_t value, bool mayRun) const;
    /// What runs now, whatever a provider says.
    FeatureModes GetRunningModes() const;
    /// After each blit: a provider with a table hears what runs now, by the numbers of device and processor.
    void TellProvider(uint32_t device, uint32_t processor);

    /// The modes in which details are enhanced now. Where small pictures are made larger with care, that
    /// comes after scaling, unless a provider decides otherwise.
    uint32_t QueryDetail() const;
    /// Whether a feature runs on a level that needs the larger programs.
    bool UsesLargePrograms() const;
    /// Whether the GPU and its system get the newer forms of features that exist twice.
    bool HasNewPrograms() const { return hasNewPrograms_; }
    /// Whether plain modes run in place of those that were decided on.
    bool IsOverridden() const;
    /// What adapts itself to pictures: 1 mosquito noise, 2 denoise, 4 deblocking.
    uint32_t GetHolisticAdaptOptions() const { return Current().adaptOptions; }
    /// Whether pictures are steadied only once they shake.
    bool WatchesForShake() const;
    /// Limits on the device's streams, told to the kernel-mode driver with a surface's layout.
    uint32_t GetStreamLimitA(GpuDevice& device) const;
    uint32_t GetStreamLimitB(GpuDevice& device) const;

    /// Whether the GPU steadies pictures with the programs of older ones.
    bool IsStabilizationClass() const { return isStabilizationClass_; }

    /// Whether the engine wants host events queued; empty without an engine, which drops them.
    virtual std::optional<bool> QueuesHostEvents() const;
    /// Whether the device's pictures may go to an underlay plane; empty without an engine.
    virtual std::optional<bool> IsUnderlayPossible(GpuDevice& device);

    void OnDeviceCreated(GpuDevice& device);
    /// Afterwards no request of the device's own runs any more. The caller holds no lock.
    void OnDeviceDestroyed(GpuDevice& device);
    /// Carries out what waits on behalf of the device, since it may concern the others, too.
    void FinishRequests(GpuDevice& device);
    void OnRegistryNotification(RegistryNotice& notice) override;

    /// A device gets a decoder, for pictures above standard definition or not, and loses it.
    Status OpenDevice(GpuDevice& device, bool aboveSd);
    void CloseDevice(GpuDevice& device);
    /// The device decodes, so what waits to be told about its clocks is due.
    void FlushPowerRequests(GpuDevice& device);

    /// The streams of a device, each known by the handle that its messages carry. One that gets no clocks or
    /// features at first is registered all the same, so that its pictures can ask again: who gives it up
    /// unregisters it.
    Status RegisterDecodeStream(GpuDevice& device, const DecodeStreamInfo& info, uint32_t handle);
    void UnregisterDecodeStream(GpuDevice& device, uint32_t handle);
    Status ResizeDecodeStream(GpuDevice& device, uint32_t width, uint32_t height, uint32_t handle);
    /// The stream's pictures come out of the engine like this from now on.
    Status SetDecodeStreamValue(GpuDevice& device, const PictureDescription& output, uint32_t handle);
    void TouchDecodeStream(GpuDevice& device, uint32_t handle);

    /// The power state of an engine's context, from its creation to its end.
    void AddPowerContext(uint32_t handle);
    void RemovePowerContext(uint32_t handle);

    /// Somebody processes video and wants clocks for it.
    void AddHoldReference();
    void ReleaseHoldReference();
    /// The lowest clock of the decoder, for callers that decode without a stream.
    Status RequestInitialClocks(GpuDevice& device);

    /// What a blit shows, before it is prepared.
    Status SetStreamInfoDX9(GpuDevice& device, const StreamDescriptor& streams);
    Status SetStreamInfoPCOM(GpuDevice& device, const ComposingReport& info);
    Status SetStreamInfoDX11(GpuDevice& device, const Dx11StreamDescriptor& streams);
    /// While a blit is prepared, no decision of a worker may change what it sees. Blits may overlap.
    void PauseQueue();
    void ResumeQueue();

    /// Lets `request` work with the engine, alone, and publishes what it decided. A request may answer with a
    /// status. Without an engine it succeeds and does nothing. It must not call what waits for other threads.
    template <typename Request>
    Status WithEngine(Request request) {
        const std::scoped_lock lock(lock_);
        if (!engine_) return Status::Ok;
        Status status = Status::Ok;
        if constexpr (std::is_void_v<std::invoke_result_t<Request, CapabilityEngine&>>) {
            request(*engine_);
        } else {
            status = request(*engine_);
        }
        Publish();
        return status;
    }

    // For the engine while it works: this computer and its user, or those that a program tries out.
    GpuFacts GetFacts(GpuDevice* device);
    UserChoices GetUserChoices() const;
    // For `try_outs.h`, the first two while nobody else works with the engine.
    DecisionBasis& Basis() { return *basis_; }
    std::unique_ptr<CapabilityEngine> MakeEngine(ActivityList& streams, Listener& listener,
                                                 bool asksForClocks) const;
    platform::Mutex& EngineLock() { return lock_; }

    /// The device's films pause, or have ended: it needs no clocks until the next picture.
    Status PauseClocks(GpuDevice& device, const IdleWatch& watch);

    // What makes the engine decide anew.
    virtual void UpdateAvailableModes(GpuDevice& device);
    /// For who needs to know them before he goes on.
    virtual Status UpdateAvailableModesNow(GpuDevice& device);
    void RefreshModel(GpuDevice& device);
    virtual void OnPower(GpuDevice& device);
    virtual void OnUserChoices(GpuDevice& device);
    void TakeUserChoices(GpuDevice& device);  ///< at once
    virtual void OnDisplays(GpuDevice& device);
    virtual void OnProtection(GpuDevice& device);
    virtual void OnHeat(GpuDevice& device, uint32_t engineClock);
    virtual void OnPowerPolicy(GpuDevice& device);

private:
    template <typename Request>
    class PostedRequest;
    /// `Anybody`: the caller doesn't wait, but whoever waits for a later request waits for this, too.
    enum class Waiting { No, Yes, Anybody };

    /// The engine's answers, for those who ask while it works.
    struct Published {
        std::array<std::atomic<uint32_t>, kVqFeatureCount> modes{};
        std::atomic<uint32_t> pipelineWord = 0;
        std::atomic<uint32_t> adaptOptions = 0;

        void Take(const FeatureModes& state);
        void Take(const CapabilityEngine& engine);
        void Take(const Published& other);
        uint32_t operator[](VqFeature feature) const { return modes[static_cast<size_t>(feature)]; }
    };

    /// As `WithEngine`, unless a setting keeps such requests away from the engine.
    template <typename Request>
    Status IfWanted(Request request) {
        return ignoresRequests_ ? Status::Ok : WithEngine(request);
    }

    /// Posts the request, or runs it here: if it is to be waited for, behind all that waits for the device.
    template <typename Request>
    Status Carry(GpuDevice& device, Waiting waiting, const Request& request);
    /// The same for what a blit shows.
    template <typename Request>
    Status Decide(GpuDevice& device, bool isShown, const Request& request);

    enum class News : uint32_t { UserChoices, Displays, Power, PowerPolicy, Protection, Heat, Clocks };
    /// The same for what nobody waits for. If memory runs out, the next picture has it told again.
    template <typename Request>
    void Tell(GpuDevice& device, News news, const Request& request);
    void TellMissed(GpuDevice& device);
    void Miss(News news) { missed_ |= 1u << static_cast<uint32_t>(news); }

    RequestMode ChooseKind() const;
    /// Null outside of blits.
    ScopedModes* Own() const;
    const Published& Current() const;
    uint32_t Query(VqFeature feature, const Published& modes, bool mayRun) const;
    uint32_t LimitFor(uint32_t hostLimit) const;
    void Publish();
    Status OnAvailableModesChanged(GpuDevice& device) override;
    void PostStreamState(GpuDevice& device, CapabilityEngine& engine);
    Status AddStream(GpuDevice& device, const DecodeStreamInfo& info, uint32_t handle);
    void ForceDecodeStreamDescriptor(GpuDevice& device, const DecodeStreamInfo& info);

    AdapterCore* adapter_ = nullptr;
    RequestMode kind_ = RequestMode::Direct;
    std::atomic<uint32_t> missed_ = 0;  ///< a bit for each kind of news
    std::atomic<uint32_t> heatClock_ = 0;
    std::unique_ptr<ActivityList> streams_;
    mutable platform::Mutex lock_;  ///< held while the engine works; guards the engine and the choices
    std::unique_ptr<CapabilityEngine> engine_;
    bool ignoresRequests_ = false;
    bool overridesModel_ = false;  ///< the user's choices for which the model was made
    uint32_t batteryMode_ = 0;
    bool isPanelRefused_ = false;  ///< the driver's last answer to what the control panel may offer
    std::unique_ptr<DecisionBasis> basis_;

    Published current_;
    Published available_;
    Published supported_;
    std::atomic<bool> hasNewPrograms_ = false;
    std::atomic<bool> isStabilizationClass_ = false;
    ProviderAnswers provider_;
};

class QualityManager::ScopedModes {
public:
    explicit ScopedModes(const QualityManager& manager);
    /// For a part of a blit, in which others run. `isOverride`: somebody tries them out.
    ScopedModes(const QualityManager& manager, const FeatureModes& modes, bool isOverride = false);
    ScopedModes(const ScopedModes&) = delete;
    ScopedModes& operator=(const ScopedModes&) = delete;
    ~ScopedModes();

private:
    friend class QualityManager;

    const QualityManager& manager_;
    ScopedModes* const outer_;
    const bool isOverride_ = false;
    Published modes_;
};

}  // namespace mmd
