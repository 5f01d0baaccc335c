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

/// Whether a worker thread calls the capability engine, or the caller's. The numbers are those of a setting.
enum class RequestMode : uint32_t { Threaded = 2, Direct = 3 };

/// Owns an adapter's capability engine, which decides which video-quality features run (deinterlacing,
/// denoising and so on) and in which mode. Decoders, blits and events report through this class what they
/// show or what has changed. The engine then decides anew, and the manager publishes its decision, so that
/// any thread can query modes without waiting for the engine, which only one thread at a time calls.
///
/// On some GPUs a worker thread does that (`RequestMode::Threaded`), so that decoders don't wait for
/// decisions. The result isn't known then, and requests return `Ok`.
///
/// A capability provider, a program outside the library, may change the modes that queries return. In a
/// trial (`try_outs.h`), the engine decides for another computer, or by other choices than the user's.
class QualityManager : public TrackedObject, private CapabilityEngine::Listener {
public:
    QualityManager();
    ~QualityManager() override;

    Status Initialize(AdapterCore& adapter);
    void Shutdown();
    /// Whether the adapter has a `BandwidthEngine`, as newer GPUs do. Others have a `UseCaseEngine`.
    static bool UsesBandwidthEngine(const AdapterCore& adapter);

    /// Keeps the modes of this thread's blit constant while it exists.
    class ScopedModes;

    // What runs, for all that decode, process and show video.
    /// A feature's modes as a bit mask: those that run, those that may run with the present power and
    /// displays, and all that the GPU supports. 0 without an engine.
    uint32_t QueryCurrent(VqFeature feature) const { return Query(feature, Current(), /*offered=*/false); }
    uint32_t QueryAvailable(VqFeature feature) const { return Query(feature, available_, /*offered=*/true); }
    uint32_t QuerySupported(VqFeature feature) const { return Query(feature, supported_, /*offered=*/true); }
    bool IsOn(VqFeature feature, uint32_t modes = 1) const { return (QueryCurrent(feature) & modes) != 0; }
    /// Lets the capability provider replace the modes in `value`. `providerId` is its number for the feature.
    /// `offered`: they are available or supported, not running.
    uint32_t AskProvider(uint32_t providerId, uint32_t value, bool offered) const;
    /// The current modes of all features, without changes by a provider.
    FeatureModes GetRunningModes() const;
    /// Called before each blit: passes the current modes to a provider that wants a table of them. `device`
    /// and `processor` are the serial numbers of the device and the video processor.
    void ReportModesToProvider(uint32_t device, uint32_t processor);

    /// The current modes of detail enhancement: `kAfterScaling` with super resolution. A provider may differ.
    uint32_t QueryDetail() const;
    /// Whether denoising, contrast or details run in their `kCombined` mode: one program for all three.
    bool UsesCombinedEnhancer() const;
    /// Whether the GPU runs the newer versions of programs that exist in two.
    bool HasNewPrograms() const { return hasNewPrograms_; }
    /// Whether this thread's blit runs other modes than those that the engine chose.
    bool IsOverridden() const;
    /// The features that adapt to the picture's content: 1 mosquito noise, 2 denoise, 4 deblocking.
    uint32_t GetHolisticAdaptOptions() const { return Current().adaptOptions; }
    /// Whether stabilisation waits until a video is found to be shaky.
    bool WatchesForShake() const;
    /// How many videos the driver may show at once; 0: no limit. It has two fields for that, A and B.
    uint32_t GetShownVideoLimitA(GpuDevice& device) const;
    uint32_t GetShownVideoLimitB(GpuDevice& device) const;

    /// Whether the control panel may offer to keep stabilisation on when the computer runs on battery.
    bool CanStabilizeOnBattery() const { return canStabilizeOnBattery_; }

    /// Whether host events are queued, because video processors are running; empty without an engine.
    virtual std::optional<bool> QueuesHostEvents() const;
    /// Whether pictures may be shown on the display plane below the desktop; empty without an engine.
    virtual std::optional<bool> IsUnderlayPossible(GpuDevice& device);

    // What happens on the adapter's devices.
    void OnDeviceCreated(GpuDevice& device);
    /// Runs the device's requests and forgets its streams and clocks. The caller must not hold a lock.
    void OnDeviceDestroyed(GpuDevice& device);
    /// Runs the device's queued requests now. Some may concern other devices, too.
    void FinishRequests(GpuDevice& device);
    void OnRegistryNotification(RegistryNotice& notice) override;

    /// Called when a device gets a decoder (`aboveSd`: for more than standard definition) or loses it.
    Status OpenDevice(GpuDevice& device, bool aboveSd);
    void CloseDevice(GpuDevice& device);
    /// Sends queued power requests of the device, which is about to decode.
    void SendQueuedPowerRequests(GpuDevice& device);

    /// Adds a decode stream; `handle` identifies it, also in the decoder's messages. If it gets no clocks or
    /// features, this fails, but the stream stays registered, as its pictures request them again.
    Status RegisterDecodeStream(GpuDevice& device, const DecodeStreamInfo& info, uint32_t handle);
    void UnregisterDecodeStream(GpuDevice& device, uint32_t handle);
    Status ResizeDecodeStream(GpuDevice& device, uint32_t width, uint32_t height, uint32_t handle);
    /// Sets size and format of the pictures that the stream's decoder puts out.
    Status SetDecoderOutput(GpuDevice& device, const PictureDescription& output, uint32_t handle);
    /// Called for each decoded picture.
    void NoteDecodedPicture(GpuDevice& device, uint32_t handle);

    /// The driver's power state for the context of a GPU engine, by its handle, while the context exists.
    void AddPowerContext(uint32_t handle);
    void RemovePowerContext(uint32_t handle);

    /// Count the video processors. While there is one, host events are queued (`QueuesHostEvents`).
    void AddVideoProcessor();
    void RemoveVideoProcessor();
    /// Requests a low clock for the JPEG engine. At present, nothing calls this.
    Status RequestInitialClocks(GpuDevice& device);

    /// Describes what a blit is going to show, so that the engine chooses the modes for it. "PCOM": compute
    /// kernels compose the frame of several streams and graphics layers.
    Status SetStreamInfoDX9(GpuDevice& device, const StreamDescriptor& streams);
    Status SetStreamInfoPCOM(GpuDevice& device, const ComposingReport& info);
    Status SetStreamInfoDX11(GpuDevice& device, const Dx11StreamDescriptor& streams);
    /// Keep the worker thread from changing modes while a blit is prepared. Pauses may overlap.
    void PauseQueue();
    void ResumeQueue();

    /// Calls `request`, which must not wait for other threads, with the engine locked, and publishes the
    /// engine's decisions. Returns the request's status if it has one; `Ok` without an engine.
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

    // For the engine: the facts and choices that it decides by. Programs may replace them for a trial.
    GpuFacts GetFacts(GpuDevice* device);
    UserChoices GetUserChoices() const;
    // For the trials in `try_outs.h`. `Basis` and `MakeEngine` need the engine's lock.
    DecisionBasis& Basis() { return *basis_; }
    std::unique_ptr<CapabilityEngine> MakeEngine(ActivityList& streams, Listener& listener,
                                                 bool asksForClocks) const;
    platform::Mutex& EngineLock() { return lock_; }

    /// Releases the device's clocks until its next picture, if `watch` still finds it idle.
    Status PauseClocks(GpuDevice& device, const IdleWatch& watch);

    // These make the engine decide anew.
    virtual void UpdateAvailableModes(GpuDevice& device);
    /// For callers that need the new modes at once.
    virtual Status UpdateAvailableModesNow(GpuDevice& device);
    void DecideForNewDevice(GpuDevice& device);
    virtual void OnPower(GpuDevice& device);
    virtual void OnUserChoices(GpuDevice& device);
    /// Like `OnUserChoices`, but on this thread, for trials, which read the new modes afterwards.
    void TakeUserChoices(GpuDevice& device);
    virtual void OnDisplays(GpuDevice& device);
    virtual void OnProtection(GpuDevice& device);
    virtual void OnHeat(GpuDevice& device, uint32_t engineClock);
    virtual void OnPowerPolicy(GpuDevice& device);

private:
    template <typename Request>
    class PostedRequest;
    /// When a request runs if there is a worker thread. `Yes`: before the call returns. `No`: later, on the
    /// worker thread, but before the next request of its device with `Yes`. `Shared`: like `No`, but before
    /// the next one of any device.
    enum class Waiting { No, Yes, Shared };

    /// A copy of the engine's decisions, which threads can read while the engine works.
    struct Published {
        std::array<std::atomic<uint32_t>, kVqFeatureCount> modes{};
        std::atomic<uint32_t> suitability = 0;   ///< `FeatureModes::suitability`, which only providers need
        std::atomic<uint32_t> adaptOptions = 0;  ///< as `GetHolisticAdaptOptions` returns them

        void Store(const FeatureModes& state);
        void Store(const CapabilityEngine& engine);
        void Store(const Published& other);
        uint32_t operator[](VqFeature feature) const { return modes[static_cast<size_t>(feature)]; }
    };

    /// Like `WithEngine`, but does nothing if the setting `Devazizev` disables such requests.
    template <typename Request>
    Status WithEnabledEngine(Request request) {
        return ignoresRequests_ ? Status::Ok : WithEngine(request);
    }

    template <typename Request>
    Status Execute(GpuDevice& device, Waiting waiting, const Request& request);
    template <typename Request>
    Status DecideForBlit(GpuDevice& device, bool isShown, const Request& request);

    enum class Event : uint32_t { UserChoices, Displays, Power, PowerPolicy, Protection, Heat, Clocks };
    template <typename Request>
    void HandleEvent(GpuDevice& device, Event event, const Request& request);
    void RepeatFailedEvents(GpuDevice& device);
    void MarkFailed(Event event) { failedEvents_ |= 1u << static_cast<uint32_t>(event); }

    RequestMode ChooseKind() const;
    ScopedModes* ModesOfBlit() const;
    const Published& Current() const;
    uint32_t Query(VqFeature feature, const Published& modes, bool offered) const;
    uint32_t LimitFor(uint32_t hostLimit) const;
    void Publish();
    Status OnAvailableModesChanged(GpuDevice& device) override;
    void UpdateUnderlay(GpuDevice& device, CapabilityEngine& engine);
    Status AddStream(GpuDevice& device, const DecodeStreamInfo& info, uint32_t handle);
    void DescribeAsShown(GpuDevice& device, const DecodeStreamInfo& info);

    AdapterCore* adapter_ = nullptr;
    RequestMode kind_ = RequestMode::Direct;
    std::atomic<uint32_t> failedEvents_ = 0;  ///< a bit for each `Event` that is to be handled again
    std::atomic<uint32_t> heatClock_ = 0;     ///< the clock that the last heat event reported
    std::unique_ptr<ActivityList> streams_;
    mutable platform::Mutex lock_;  ///< held while the engine works; guards the members below; recursive
    std::unique_ptr<CapabilityEngine> engine_;
    bool ignoresRequests_ = false;  ///< see `WithEnabledEngine`
    // The engine's model is its list of use cases, which say which features the GPU can run together. These
    // two choices of the user change it, and have the values for which it was applied last.
    bool overridesModel_ = false;
    uint32_t batteryMode_ = 0;
    bool isPanelRefused_ = false;  ///< the driver refused the control panel's last report
    std::unique_ptr<DecisionBasis> basis_;

    Published current_;
    Published available_;
    Published supported_;
    std::atomic<bool> hasNewPrograms_ = false;
    std::atomic<bool> canStabilizeOnBattery_ = false;
    ProviderAnswers provider_;
};

/// The modes with which one blit runs. While it exists, queries of its thread return these, even if the
/// engine decides differently for another blit. They only change when this blit describes what it shows.
class QualityManager::ScopedModes {
public:
    /// Begins with the current modes.
    explicit ScopedModes(const QualityManager& manager);
    /// Runs a part of a blit with other modes. `isOverride`: `IsOverridden` returns true meanwhile.
    ScopedModes(const QualityManager& manager, const FeatureModes& modes, bool isOverride = false);
    ScopedModes(const ScopedModes&) = delete;
    ScopedModes& operator=(const ScopedModes&) = delete;
    ~ScopedModes();

private:
    friend class QualityManager;

    const QualityManager& manager_;
    ScopedModes* const outer_;  ///< the thread's modes before; null for none
    const bool isOverride_ = false;
    Published modes_;
};

}  // namespace mmd
