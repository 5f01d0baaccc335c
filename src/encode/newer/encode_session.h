#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "encode/framework/completion_worker.h"
#include "encode/framework/encode_stream.h"
#include "encode/framework/encode_submitter.h"
#include "encode/newer/engine/encode_rings.h"
#include "encode/newer/engine/encode_task.h"
#include "encode/newer/engine/encode_task_queue.h"
#include "encode/newer/engine/input_copies.h"
#include "encode/newer/engine/picture_packets.h"
#include "encode/newer/pictures/nal_writer.h"
#include "encode/newer/pictures/video_usability.h"
#include "encode/newer/property_session.h"
#include "encode/newer/settings/encode_rates.h"
#include "encode/newer/settings/tuning_table.h"

namespace mmd {

/// A stream that a packet engine codes, picture by picture. What depends on the codec is the derived class's:
/// it reads the properties and writes packets into the task of each picture.
class EncodeSession : public PropertySession {
public:
    /// The properties that name the surfaces besides the picture, or say whether there is one.
    struct FurtherSurfaces {
        uint8_t reconstructed, readPicture, readBuffer;
        uint8_t qpMapMode, qpMap;
        uint8_t writesBuffer, writtenBuffer;
    };
    /// What the interfaces differ in.
    struct Interface {
        SessionProperties::Description properties;
        RateProperties rates;
        std::optional<TuningProperties> tuning{};
        uint8_t width, height, inputPicture;  ///< properties
        std::optional<FurtherSurfaces> furtherSurfaces{};
        std::optional<uint8_t> sessionWord{};
        uint32_t rightAtFirst = 0;  ///< parts of the configuration that the engine needs once they change
        bool codesHevc = false;
        const char* logName = nullptr;  ///< null: nobody wants a log

        /// With the numbers that an interface's property list has for them.
        template <class P>
        static Interface Of(const SessionProperties::Description& properties) {
            Interface all{.properties = properties,
                          .rates = RateProperties::Of<P>(),
                          .width = P::kWidth,
                          .height = P::kHeight,
                          .inputPicture = P::kInputPicture};
            if constexpr (requires { P::kInputKind; }) {
                all.tuning = TuningProperties::Of<P>();
                all.furtherSurfaces = FurtherSurfaces{.reconstructed = P::kReconstructed,
                                                      .readPicture = P::kReadPicture,
                                                      .readBuffer = P::kReadBuffer,
                                                      .qpMapMode = P::kQpMapMode,
                                                      .qpMap = P::kQpMapBuffer,
                                                      .writesBuffer = P::kWritesBuffer,
                                                      .writtenBuffer = P::kWrittenBuffer};
                all.sessionWord = P::kSessionWord;
                all.rightAtFirst = ConfigPart::Tuning;
            }
            return all;
        }
    };
    /// Where a session runs.
    struct Place {
        PacketEngine packets;
        EngineKind engine;
        uint32_t instance = 0;
    };
    /// The place of the encode engine's instance, or of the decode engine where there is no other.
    static std::optional<Place> PlaceOf(GpuDevice& device, uint32_t instance);

    EncodeSession(GpuDevice& device, const Interface& description, const Place& place);
    ~EncodeSession() override;

    /// Opens the engine. `onPicture` is called whenever it has coded one, on a thread of its own.
    Status Open(std::function<void()> onPicture = {});

    Status Start() override;
    /// What was coded until then stays to be polled.
    void Stop() override;

    /// Codes the picture that the properties name, and tells its number. A failure leaves everything as it
    /// was. `Busy`: too many pictures wait for the engine, or for somebody who polls.
    Status Encode(uint32_t& number);
    /// The next piece of the stream. It stays as it is until the next call. `Failed`: a picture that was
    /// accepted doesn't come, since the engine has lost it or one before it.
    TaskProgress Poll(EncodeOutput& output);

    /// A parameter set, with the properties as they are. Empty when the codec has no such.
    virtual std::optional<NalUnit> ParameterSet(HeaderUnit unit) = 0;
    /// What the parameter sets tell about showing the pictures. To be changed while the session is idle.
    VideoUsability& Usability() { return usability_; }
    /// Weighs speed against quality: 0 fast, 5, 10 good.
    virtual ClientStatus SetPreset(uint32_t level);
    /// What bright displays need to know, of one of two kinds.
    virtual ClientStatus SetDisplayMetadata(uint32_t kind, ClientRecord values, bool onlyAtEntries);

protected:
    // The codec's part, in the order in which it is called.

    /// Lines of the application's pictures for each one that is coded. A field has every second.
    virtual uint32_t LinesPerRow() const { return 1; }
    /// The memory that the stream needs, with the properties as they are.
    virtual EncodeRings::Sizes RingSizes() const = 0;
    /// Takes over what stays the same while the session runs, and lays the references out.
    virtual Status BeginStream() = 0;
    /// Writes the parts of the configuration that are due.
    virtual void WriteConfiguration(PacketBuilder& packets) = 0;
    /// Decides what the picture becomes: fills `task.picture` and writes its headers and references.
    virtual void WriteHeaders(EncodeTask& task) = 0;
    /// How hard the engine searches, as the application's properties say.
    virtual void WriteTuning(PacketBuilder& packets, const PropertyReader& read) = 0;
    /// Writes which pictures and buffers the engine reads and writes. `task.input` is the picture to code.
    virtual void WritePicture(EncodeTask& task) = 0;
    /// All that `WriteHeaders` changes is one value: kept before a picture, and put back when the picture is
    /// refused, wherever that happens.
    virtual void KeepState() = 0;
    virtual void RestoreState() = 0;
    /// Decoders can begin with the next picture, which needs none before it.
    virtual void BeginAnew() = 0;

    GpuDevice& Device() const { return device_; }
    const PacketDialect& Dialect() const { return dialect_; }
    uint32_t Instance() const { return place_.instance; }
    /// A surface besides the picture that the engine is to read or write, as `packet` says. Null when there
    /// is none or the engine has no such packet; one that has ended or is too small refuses the picture.
    VideoSurface* UseSurface(EncodeTask& task, Packet packet, uint8_t property) const;
    /// The engine's own tuning is right until one of its properties changes. For constructors of codecs that
    /// have such properties.
    void WatchTuning();
    /// The tuning when it is due, which stands for a preset; else the preset when that is due.
    void WriteTuningOrPreset(PacketBuilder& packets);
    /// Memory for reconstructed pictures, kept until the session stops.
    Status CreateReferences(const PoolNeeds& needs);
    const ReferencePool& Pool() const { return pool_; }
    const EncodeRates& Rates() const { return rates_; }
    /// For encode engines: rings for pictures of that many bytes.
    EncodeRings::Sizes RingSizesFor(uint64_t pictureBytes, uint32_t recordsPerPicture) const;
    const EncodeRings::Sizes& Rings() const;
    /// What the application has said, and what is known besides.
    VideoUsability UsabilityOfStream() const;

private:
    /// All that exists only while the session runs.
    struct Run;
    struct PictureKinds;
    /// An output that nobody had taken when the session stopped.
    struct Kept {
        TaskProgress progress;
        EncodeOutput output;
        std::vector<std::byte> data;
    };
    enum class StartState : uint8_t;
    enum class Fate : uint8_t;

    Status StartRun();
    Status StartEngine();
    /// The engine has lost the session's start.
    Status StartEngineAnew();
    platform::ms LongestWait() const;
    void EndRun();
    void KeepOutputs();
    void StopEngine();
    TaskProgress PollEngine(EncodeOutput& output);
    /// Of the largest blocks into which the codec divides pictures.
    uint32_t BlockSize() const;
    /// What the engine will have to do in a second, so that it gets the clocks for it.
    void TellWorkload();
    void Write(EncodeTask& task);
    void WriteRings(PacketBuilder& packets) const;
    void WriteFurtherSurfaces(EncodeTask& task, const FurtherSurfaces& properties) const;
    EncodeTiming TimingOfRate() const;
    std::optional<VideoUsability::ChromaLocation> LocationOfRgb() const;
    void NoteKind(SurfaceFormat format);
    bool HoldsPicture(const VideoSurface& surface, uint32_t linesPerRow) const;
    /// Of the samples that the engine codes. Where it takes copies only, they are in it.
    SurfaceFormat FormatOfStream() const;
    /// In which the engine has to get a picture.
    SurfaceFormat FormatToRead(SurfaceFormat format) const;
    Status ChooseInput(EncodeTask& task);
    Status Submit(std::unique_ptr<EncodeTask> task);
    Status Send(EncodeTask& task);
    Fate FateOf(TaskProgress progress, const EncodeOutput& output) const;
    /// Pictures on their way are broken, and the next one begins the stream once more.
    void BreakOff(Fate fate);
    void BeginStreamAnew(Fate fate);
    /// The engine hasn't got the task, which may have pictures behind it that wait for room.
    void Miss(EncodeTask& task);
    /// Sees to what got lost since the last picture.
    Status Recover();
    /// A task that the engine doesn't report about.
    Status SendUntracked(Packet work);

    GpuDevice& device_;
    const Interface interface_;
    const Place place_;
    const PacketDialect& dialect_;
    const EngineMemory memory_;
    const EncodeRates rates_;
    EncodeStream stream_;
    EncodeSubmitter submitter_;
    std::function<void()> onPicture_;
    std::optional<EncodeLog> log_;
    VideoUsability usability_;
    Packet preset_ = Packet::SecondPreset;
    OwnedSurface references_;
    ReferencePool pool_;
    std::unique_ptr<Run> run_;
    uint32_t nextTask_ = 1;  ///< numbers go on behind a pause
    std::deque<Kept> kept_;
    std::vector<std::byte> taken_;  ///< of the last one that was polled
};

}  // namespace mmd
