#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "encode/framework/encode_stream.h"
#include "encode/newer/engine/encode_task.h"
#include "encode/newer/engine/picture_packets.h"
#include "encode/newer/pictures/video_usability.h"
#include "encode/newer/property_session.h"
#include "encode/newer/settings/encode_rates.h"
#include "encode/newer/settings/tuning_table.h"

namespace mmd {

/// Numbers of the properties for optional surfaces besides the picture to encode.
struct FurtherSurfaceProperties {
    uint8_t reconstructed;                ///< gets the picture as decoders will show it
    uint8_t readPicture, readBuffer;      ///< the engine reads these; what for isn't known
    uint8_t qpMapMode, qpMap;             ///< how the engine uses a map, and the map: a QP for each block
    uint8_t writesBuffer, writtenBuffer;  ///< if the first is 1, the second gets data of the engine's
};

/// What differs between the encoder interfaces, mostly the numbers that properties have there. An
/// application's session belongs to one of them.
struct InterfaceProperties {
    SessionProperties::Description properties;
    RateProperties rates;
    std::optional<TuningProperties> tuning{};  ///< formats of input and stream, if there is a choice
    // Numbers of single properties.
    uint8_t width, height, outputsPerPicture, inputPicture;
    std::optional<FurtherSurfaceProperties> furtherSurfaces{};
    std::optional<uint8_t> sessionWord{};  ///< a setting that only the engine and the host know
    /// The `ConfigPart`s that aren't sent until the application changes them: engines have defaults.
    uint32_t unsentAtFirst = 0;
    bool codesHevc = false;
    const char* logName = nullptr;  ///< file for the engine's statistics; null: none

    /// From `P`, the list of an interface's property numbers.
    template <class P>
    static InterfaceProperties Of(const SessionProperties::Description& properties) {
        InterfaceProperties all{.properties = properties,
                                .rates = RateProperties::Of<P>(),
                                .width = P::kWidth,
                                .height = P::kHeight,
                                .outputsPerPicture = P::kOutputsPerPicture,
                                .inputPicture = P::kInputPicture};
        if constexpr (requires { P::kInputKind; }) {  // not the decode engine's own interface, 106
            all.tuning = TuningProperties::Of<P>();
            all.furtherSurfaces = {P::kReconstructed, P::kReadPicture,  P::kReadBuffer,   P::kQpMapMode,
                                   P::kQpMapBuffer,   P::kWritesBuffer, P::kWrittenBuffer};
            all.sessionWord = P::kSessionWord;
            all.unsentAtFirst = ConfigPart::Tuning;
        }
        return all;
    }
};

/// The engine that encodes a session.
struct EngineInstance {
    PacketEngine packets;  ///< the form of its packets
    EngineKind kind;
    uint32_t instance = 0;  ///< GPUs have up to three encode engines

    /// Whether it is the third encode engine, which has limits and memory of its own.
    bool IsLast() const { return instance == 2; }
};

/// A session that encodes a stream, picture by picture. This class runs the engine and handles losses; a
/// derived class for each codec and interface reads properties, decides about pictures and writes packets.
///
/// The application calls `Start`, then `Encode` for each picture and `Poll` for the output, and `Stop`. Each
/// picture is an `EncodeTask` in an `EncodeTaskQueue`.
class EncodeSession : public PropertySession {
public:
    /// The newer encode engine with that number, or the decode engine on GPUs without encode engines. Empty
    /// if the GPU has no such engine.
    static std::optional<EngineInstance> FindEngine(GpuDevice& device, uint32_t instance);

    EncodeSession(GpuDevice& device, const InterfaceProperties& description, const EngineInstance& engine);
    ~EncodeSession() override;

    /// Opens the engine. `onPicture` is called on another thread whenever a picture is encoded.
    Status Open(std::function<void()> onPicture = {});

    Status Start() override;
    /// Waits for the pictures that were accepted. Their output can still be polled.
    void Stop() override;

    /// Encodes the picture that the properties describe. `number` receives the task's number, also in its
    /// output. Failures change nothing. `Busy`: too many pictures wait for the engine or to be polled.
    Status Encode(uint32_t& number);
    /// Gets the next piece of the stream, which is valid until the next call. `Failed`: the engine has lost a
    /// picture that was accepted, or one that it refers to.
    TaskProgress Poll(EncodeOutput& output);

    /// Writes a parameter set from the present properties. Empty if the codec has no such set.
    virtual std::optional<NalUnit> ParameterSet(HeaderUnit unit) = 0;
    /// The VUI that the application has set. It can be changed while the session is idle.
    VideoUsability& Usability() { return usability_; }
    /// Chooses between speed and quality: `level` is a `PropertyPreset::Preset`.
    virtual ClientStatus SetPreset(uint32_t level);
    /// Sets HDR metadata (`PropertyDisplayMetadata::Kind`). `onlyAtEntries`: only for random access points.
    virtual ClientStatus SetDisplayMetadata(uint32_t kind, ClientRecord values, bool onlyAtEntries);

protected:
    // What derived classes do, in the order in which it is called.

    /// Pictures in a surface of the application: 2 fields, with twice the height of the properties, or 1.
    virtual uint32_t PicturesPerSurface() const { return 1; }
    /// The space for the engine's output: coded pictures, and reports about them.
    virtual EncodeRings::Sizes RingSizes() const;
    /// Begins a stream: keeps properties that are fixed from now on, and creates the references' memory.
    virtual Status BeginStream() = 0;
    /// Writes the parts of the configuration that the engine lacks.
    virtual void WriteConfiguration(PacketBuilder& packets) = 0;
    /// Decides about the picture's type and references, fills `task.picture`, and writes its headers.
    virtual void WriteHeaders(EncodeTask& task) = 0;
    /// Writes the values that control how thoroughly the engine searches.
    virtual void WriteTuning(PacketBuilder& packets, const PropertyReader& read) = 0;
    /// Writes the packet for the picture to encode, `task.input`.
    virtual void WritePicture(EncodeTask& task) = 0;
    /// Saves and restores what `WriteHeaders` changes, for pictures that are refused afterwards.
    virtual void KeepState() = 0;
    virtual void RestoreState() = 0;
    /// Has the next picture restart the stream with an IDR picture.
    virtual void RestartStream() = 0;

    GpuDevice& Device() const { return device_; }
    const PacketDialect& Dialect() const { return dialect_; }
    const EngineInstance& Engine() const { return engine_; }
    /// Gets an optional surface for the engine from a property, or a copy of it. `packet`: what the engine
    /// uses it for. Null if there is none, or if the engine has no such packet. If the application has
    /// destroyed the surface, or the engine can't use it, the picture is refused.
    VideoSurface* UseSurface(EncodeTask& task, Packet packet, uint8_t property) const;
    /// Registers the tuning properties, so that the tuning is sent once one of them changes; until then the
    /// engine's own values hold. For constructors of derived classes.
    void WatchTuning();
    /// Writes the tuning if the application has changed it, otherwise the preset if that is due.
    void WriteTuningOrPreset(PacketBuilder& packets);
    /// Creates the memory for reconstructed pictures, which `Pool` describes. Stopping frees it.
    Status CreateReferences(const PoolNeeds& needs);
    const ReferencePool& Pool() const { return pool_; }
    const EncodeRates& Rates() const { return rates_; }
    /// The size of the stream's pictures, rounded up to whole blocks of the codec.
    FrameSize SizeOfFrames() const;
    /// Puts a NAL unit in front of the picture.
    void WriteUnit(EncodeTask& task, HeaderUnit kind, const NalUnit& unit) const;
    const EncodeRings::Sizes& Rings() const;
    /// The application's VUI, completed with the frame rate and, for RGB input, the conversion's colours.
    VideoUsability UsabilityOfStream() const;

private:
    struct Run;
    struct SeenFormats;
    /// An output that wasn't polled before the session stopped.
    struct KeptOutput {
        TaskProgress progress;
        EncodeOutput output;
        std::vector<std::byte> data;
    };
    enum class StartState : uint8_t;
    enum class Fate : uint8_t;

    // Start and stop.
    Status StartRun();
    Status CreateBuffers(Run& run);
    bool StartWorker(Run& run);
    Status StartEngine();
    Status RestartEngine();
    Status SendUntracked(Packet work);
    void ReportWorkload();
    platform::ms LongestWait() const;
    void KeepOutputs();
    void StopEngine();
    void EndRun();

    // Formats and properties of the stream and its input.
    uint32_t BlockSize() const;
    EncodeTiming TimingOfRate() const;
    std::optional<VideoUsability::ChromaLocation> LocationOfRgb() const;
    void NoteFormat(SurfaceFormat format);
    SurfaceFormat FormatOfStream() const;
    SurfaceFormat FormatToRead(SurfaceFormat format) const;
    bool HoldsPictures(const VideoSurface& surface, uint32_t count) const;
    bool FitsPacket(const VideoSurface& surface, Packet packet) const;

    // A picture's way to the engine, and that of its output.
    Status ChooseInput(EncodeTask& task);
    Status Submit(std::unique_ptr<EncodeTask> task);
    void Write(EncodeTask& task);
    void WriteInputFormat(EncodeTask& task);
    void WriteRings(PacketBuilder& packets) const;
    void WriteFurtherSurfaces(EncodeTask& task, const FurtherSurfaceProperties& properties) const;
    Status Send(EncodeTask& task);
    Status SendPackets(EncodeTask& task);
    TaskProgress PollEngine(EncodeOutput& output);

    // Losses.
    Fate FateOf(TaskProgress progress, const EncodeOutput& output) const;
    void BreakOff(Fate fate);
    void RestartAfterLoss(Fate fate);
    void OnMissed(EncodeTask& task);
    Status Recover();

    GpuDevice& device_;
    const InterfaceProperties interface_;
    const EngineInstance engine_;
    const PacketDialect& dialect_;  ///< the engine's form of packets
    const EngineMemory memory_;     ///< how its buffers are allocated
    const EncodeRates rates_;
    EncodeStream stream_;
    EncodeSubmitter submitter_;
    std::function<void()> onPicture_;       ///< from `Open`; may be empty
    std::optional<EncodeLog> log_;          ///< for the engine's statistics; empty: they aren't logged
    VideoUsability usability_;              ///< as the application has set it
    Packet preset_ = Packet::SecondPreset;  ///< the one that `SetPreset` has chosen
    OwnedSurface references_;               ///< the reconstructed pictures; `pool_` says where they lie
    ReferencePool pool_;
    std::unique_ptr<Run> run_;            ///< null while the session is idle
    uint32_t nextTask_ = 1;               ///< the first number of the next run
    std::deque<KeptOutput> keptOutputs_;  ///< the oldest first
    std::vector<std::byte> polledData_;   ///< of the kept output that was polled last
};

}  // namespace mmd
