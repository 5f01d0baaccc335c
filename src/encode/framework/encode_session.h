#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "encode/framework/completion_worker.h"
#include "encode/framework/encode_rates.h"
#include "encode/framework/encode_rings.h"
#include "encode/framework/encode_stream.h"
#include "encode/framework/encode_submitter.h"
#include "encode/framework/encode_task.h"
#include "encode/framework/encode_task_queue.h"
#include "encode/framework/input_copies.h"
#include "encode/framework/property_graph.h"
#include "encode/framework/tuning_table.h"

namespace mmd {

/// A stream that a packet engine codes, picture by picture. What depends on the codec is the derived class's:
/// it reads the properties and writes packets into the task of each picture.
class EncodeSession {
public:
    /// What the interfaces differ in.
    struct Interface {
        PropertyGraph::Description properties;
        RateProperties rates;
        std::optional<TuningProperties> tuning{};
        uint8_t width, height, inputPicture;  ///< properties
        std::optional<uint8_t> sessionWord{};
        ConfigParts sentAtFirst{};  ///< parts that the engine needs only once they have changed
        bool codesHevc = false;
        const char* logName = nullptr;
    };
    /// Where a session runs.
    struct Place {
        PacketEngine packets;
        EngineKind engine;
        uint32_t instance = 0;
    };
    /// The place of the encode engine's instance, or of the decode engine where there is no other.
    static std::optional<Place> PlaceOf(MmdDeviceBase& device, uint32_t instance);

    EncodeSession(MmdDeviceBase& device, const Interface& description, const Place& place);
    EncodeSession(const EncodeSession&) = delete;
    EncodeSession& operator=(const EncodeSession&) = delete;
    virtual ~EncodeSession();

    /// Opens the engine. `onPicture` is called whenever it has coded one, on a thread of its own.
    Status Open(std::function<void()> onPicture = {});

    PropertyGraph& Properties() { return properties_; }
    /// Sets a property to a surface, or to none.
    ClientStatus SetSurface(uint32_t property, VideoSurface* surface);

    /// From now on pictures can be encoded, and most properties are fixed.
    Status Start();
    void Stop();
    bool IsRunning() const { return properties_.IsRunning(); }

    /// Codes the picture that the properties name, and tells its number. A failure leaves everything as it
    /// was.
    Status Encode(uint32_t& number);
    /// The next piece of the stream. It stays as it is until the next call.
    TaskProgress Poll(EncodeOutput& output);

    /// A parameter set as it stands in the stream. Empty when the codec has no such.
    virtual std::vector<std::byte> ParameterSet(HeaderUnit unit) = 0;

protected:
    // The codec's part, in the order in which it is called.

    /// The memory that the stream needs, with the properties as they are.
    virtual EncodeRings::Sizes RingSizes() const = 0;
    /// Takes over what stays the same while the session runs, and lays the references out.
    virtual Status BeginStream() = 0;
    /// Writes the parts of the configuration that are due.
    virtual void WriteConfiguration(IbBuilder& packets) = 0;
    /// Decides what the picture becomes: fills `task.picture` and writes its headers and references.
    virtual void WriteHeaders(EncodeTask& task) = 0;
    /// Writes which pictures and buffers the engine reads and writes. `task.input` is the picture to code.
    virtual void WritePicture(EncodeTask& task) = 0;
    /// All that `WriteHeaders` changes is one value: kept before a picture, and put back when the picture is
    /// refused, wherever that happens.
    virtual void KeepState() = 0;
    virtual void RestoreState() = 0;

    MmdDeviceBase& Device() const { return device_; }
    const PacketDialect& Dialect() const { return dialect_; }
    uint32_t Instance() const { return place_.instance; }
    const PropertyGraph& Properties() const { return properties_; }
    /// Reads properties for a part of the configuration, which becomes due when one of them changes.
    PropertyReader Read(ConfigPart part) { return {properties_, part}; }
    /// Whether the engine lacks the part. From now on it counts as sent.
    bool IsDue(ConfigPart part);
    /// A surface besides the picture that the engine is to read or write. Null when there is none, or none
    /// any more.
    VideoSurface* UseSurface(EncodeTask& task, uint8_t property) const;
    /// Memory for reconstructed pictures, kept until the session stops.
    Status CreateReferences(uint64_t bytes);
    const HwSurface* References() const { return references_->MainPlane(); }
    /// The most that a picture may take in the output, if it has that many bytes itself.
    uint32_t PictureBytes(uint64_t bytes, uint32_t pictures) const;

private:
    /// All that exists only while the session runs.
    struct Run;

    VideoSurface* SurfaceOf(uint8_t property) const;
    Status StartEngine();
    void EndRun();
    uint32_t Workload() const;
    void Write(EncodeTask& task);
    void WriteRings(IbBuilder& packets) const;
    Status ChooseInput(EncodeTask& task);
    Status Submit(std::unique_ptr<EncodeTask> task);
    Status Send(EncodeTask& task);
    /// A task that the engine doesn't report about.
    Status SendUntracked(Packet work);

    MmdDeviceBase& device_;
    const Interface& interface_;
    const Place place_;
    const PacketDialect& dialect_;
    const EngineMemory memory_;
    PropertyGraph properties_;
    const EncodeRates rates_;
    EncodeStream stream_;
    EncodeSubmitter submitter_;
    std::function<void()> onPicture_;
    std::optional<EncodeLog> log_;
    OwnedSurface references_;
    std::unique_ptr<Run> run_;
};

}  // namespace mmd
