#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "encode/newer/pictures/slice_template.h"
#include "programs/engines/newer_encoders/packets.h"

namespace mmd {

namespace packet = programs::newer_encoders;

/// The engines for which `PacketBuilder` writes packets. Encode engines have generations, B being the oldest.
enum class PacketEngine : uint8_t {
    GenerationD,
    GenerationB,
    GenerationC,
    Decode,        ///< the decode engine, which encodes HEVC where there is no encode engine
    Interface106,  ///< the decode engine through its own interface, `EncoderInterface::DecodeEngineHevc`
};

/// The packets that the library knows. Each engine has a type and a size of its own for them
/// (`PacketDialect::FormOf`). Their contents are in programs/engines/newer_encoders/packets.h.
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
    SessionWord,  ///< a setting that only the engine knows
    // Commands.
    StartSession,
    EndSession,
    Encode,
    FirstPreset,   ///< encode for good quality
    SecondPreset,  ///< a compromise
    ThirdPreset,   ///< encode fast
    Defaults,      ///< analyse with the engine's own tuning
    Run,           ///< analyse a picture
    // Further settings, and surfaces of the application.
    EncodeMode,
    WrittenPicture,  ///< surface for the reconstructed picture
    WrittenBuffer,
    PictureFlag,  ///< a setting that only the engine knows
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

/// NAL units that the engine can put in front of a picture.
enum class HeaderUnit : uint32_t {
    Delimiter = 0,    ///< access unit delimiter
    VideoSet = 1,     ///< VPS
    SequenceSet = 2,  ///< SPS
    PictureSet = 3,   ///< PPS
    Prefix = 4,       ///< prefix NAL unit of H.264, with the temporal layer
    Other = 5,
    MasteringDisplay = 6,
    ContentLight = 7,
};

/// The form that packets have for one engine: their types, sizes and codes.
class PacketDialect {
public:
    struct Form {
        uint32_t type = 0;   ///< the number by which the engine knows the packet
        uint32_t bytes = 0;  ///< with the packet's header; 0: the engine has no such packet
    };

    static const PacketDialect& Of(PacketEngine engine);

    constexpr explicit PacketDialect(PacketEngine engine) : engine_(engine) {}

    PacketEngine Engine() const { return engine_; }
    Form FormOf(Packet packet) const;
    /// The engine's code for a NAL unit or a step of slice headers. Empty if the engine doesn't know that.
    std::optional<uint32_t> CodeOf(HeaderUnit unit) const;
    std::optional<uint32_t> CodeOf(SliceStep step) const;

    /// Whether a decode engine encodes, through either interface.
    bool IsDecodeEngine() const { return engine_ >= PacketEngine::Decode; }
    /// Whether it does so through its own interface, `EncoderInterface::DecodeEngineHevc`, number 106.
    bool IsInterface106() const { return engine_ == PacketEngine::Interface106; }
    uint32_t Version() const;
    /// Size of an engine's report without the sections that `FeedbackSections` describes.
    uint32_t FeedbackBytes() const {
        return IsDecodeEngine() ? sizeof(packet::DecodeReport) : sizeof(packet::Report);
    }
    std::array<uint32_t, 2> FeedbackSections() const;

private:
    const PacketEngine engine_;
};

}  // namespace mmd
