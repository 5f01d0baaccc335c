#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "encode/newer/pictures/slice_template.h"
#include "programs/engines/newer_encoders/packets.h"

namespace mmd {

namespace packet = programs::newer_encoders;

/// The engines that take packets.
enum class PacketEngine : uint8_t {
    GenerationD,
    GenerationB,
    GenerationC,
    Decode,        ///< the decode engine in the place of an encode engine
    Interface106,  ///< the decode engine through its own interface, `EncoderInterface::DecodeEngineHevc`
};

/// What the engines can be told. Each has numbers and sizes of its own.
enum class Packet : uint8_t {
    Submission,
    Session,
    Task,
    FrameSize,
    Layers,
    LayerSelect,
    RateMethod,
    LayerRate,
    LayerQp,
    RateOptions,
    HeaderUnit,
    SliceHeader,
    TableSelect,
    TableOptions,
    Table,
    Picture,
    IntraRefresh,
    ReferencePool,
    OutputRing,
    ReadBuffer,
    QpMap,
    FeedbackRing,
    FeedbackSections,
    AnalysisOutput,
    SessionWord,
    // Work.
    StartSession,
    EndSession,
    Encode,
    FirstPreset,
    SecondPreset,
    ThirdPreset,
    Defaults,
    Run,
    // Further settings and pictures.
    EncodeMode,
    WrittenPicture,
    WrittenBuffer,
    PictureFlag,
    ReadPicture,
    // Of H.264.
    H264SliceControl,
    H264StreamOptions,
    H264References,
    H264Deblocking,
    H264Tuning,
    // Of HEVC.
    HevcSliceControl,
    HevcCodingTools,
    HevcDeblocking,
    HevcTuning,
};
inline constexpr size_t kPackets = static_cast<size_t>(Packet::HevcTuning) + 1;

/// Header units that the engine puts in front of a picture.
enum class HeaderUnit : uint32_t {
    Delimiter = 0,
    VideoSet = 1,
    SequenceSet = 2,
    PictureSet = 3,
    Prefix = 4,
    Other = 5,
    MasteringDisplay = 6,
    ContentLight = 7,
};

/// How one engine's packets look.
class PacketDialect {
public:
    struct Form {
        uint32_t type = 0;
        uint32_t bytes = 0;  ///< 0: the engine has no such packet
    };

    static const PacketDialect& Of(PacketEngine engine);

    constexpr explicit PacketDialect(PacketEngine engine) : engine_(engine) {}

    PacketEngine Engine() const { return engine_; }
    Form FormOf(Packet packet) const;
    /// Empty when the engine can't do it.
    std::optional<uint32_t> CodeOf(HeaderUnit unit) const;
    std::optional<uint32_t> CodeOf(SliceStep step) const;

    bool IsDecodeEngine() const { return engine_ >= PacketEngine::Decode; }
    /// The version of the packets, as the engine wants it.
    uint32_t Version() const;
    /// What the engine reports about a piece of output: always, and in two sections when statistics are on.
    uint32_t FeedbackBytes() const {
        return IsDecodeEngine() ? sizeof(packet::DecodeReport) : sizeof(packet::Report);
    }
    std::array<uint32_t, 2> FeedbackSections() const;

private:
    const PacketEngine engine_;
};

}  // namespace mmd
