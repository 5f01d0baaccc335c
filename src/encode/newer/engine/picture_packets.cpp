#include "encode/newer/engine/picture_packets.h"

#include <algorithm>
#include <initializer_list>

#include "encode/framework/picture_planes.h"

namespace mmd {
namespace {

/// The GPU's numbers of tiled layouts, and of the linear one. Each name has the order of elements in a block
/// (standard, as displays read them, or as render targets have them), and the size of the blocks in bytes.
/// With an X, blocks are spread over memory channels.
enum SwizzleNumber : uint32_t {
    kLinear = 0,
    kStandard256 = 1,
    kDisplay256 = 2,
    kStandard4K = 5,
    kDisplay4K = 6,
    kStandard64K = 9,
    kDisplay64K = 10,
    kStandard4KX = 21,
    kStandard64KX = 25,
    kRendered64KX = 27,
};

/// The surface's swizzle mode; linear also on GPUs without such modes.
uint32_t SwizzleModeOf(VideoSurface& surface) {
    const uint32_t mode = surface.MainPlane()->swizzleMode;
    return mode < kNoSwizzleMode ? mode : kLinear;
}

bool Contains(std::initializer_list<uint32_t> values, uint32_t value) {
    return std::ranges::find(values, value) != values.end();
}

/// In which elements an engine counts the pitches of a picture's planes.
struct PitchUnits {
    HwFormat first = HwFormat::None;   ///< none: the engine can't read the picture
    HwFormat chroma = HwFormat::None;  ///< none: the picture has one plane
};

PitchUnits PitchUnitsOf(SurfaceFormat format, const PacketDialect& dialect, bool isHevc) {
    constexpr PitchUnits kEightBits{HwFormat::R8, HwFormat::R8G8};
    // Generation B is told no format: it reads all pictures as NV12.
    if (dialect.Engine() == PacketEngine::GenerationB)
        return IsNv12Layout(format) ? kEightBits : PitchUnits{};
    switch (format) {
        case SurfaceFormat::ARGB8888:
        case SurfaceFormat::ABGR8888: return {.first = HwFormat::R8G8B8A8};
        case SurfaceFormat::RGB2101010: return {.first = HwFormat::R10G10B10A2};
        case SurfaceFormat::R16G16B16A16F: return {.first = HwFormat::R16G16B16A16};
        case SurfaceFormat::NV12Tiled:  // only for H.264
            return isHevc ? PitchUnits{} : kEightBits;
        case SurfaceFormat::NV12:
        case SurfaceFormat::AYUV8888: return kEightBits;
        case SurfaceFormat::AYUV2101010:
        case SurfaceFormat::P010: return {HwFormat::R16, HwFormat::R16G16};
        default: return {};
    }
}

/// How the decode engine's packets describe a picture's layout.
struct DecodeLayout {
    uint32_t layout = 0;
    uint32_t tiling = 0;
};

/// Describes the input's layout: by its swizzle mode if the engine gets that, otherwise as linear or as that
/// of decode targets. Refuses the task if the engine can't read the swizzle mode.
DecodeLayout DecodeLayoutOf(PacketBuilder& packets, VideoSurface& input, bool tellsSwizzleMode) {
    if (tellsSwizzleMode) {
        if (!ReadsLayout(packets.Dialect(), input, /*isHevc=*/true, tellsSwizzleMode)) packets.Refuse();
        return {.tiling = SwizzleModeOf(input)};
    }
    constexpr DecodeLayout kOfDecodeTargets{.layout = 2, .tiling = 4};
    const SurfaceFormat format = input.GetFormat();
    const bool isTiled = format == SurfaceFormat::NV12Tiled || format == SurfaceFormat::NV12Stacked;
    return isTiled ? kOfDecodeTargets : DecodeLayout{};
}

/// Writes the picture to encode for a decode engine. `picture` has everything but what describes `input`.
template <class Record>
void WriteDecodePicture(PacketBuilder& packets, VideoSurface& input, Record picture, bool tellsSwizzleMode) {
    if (!IsNv12Layout(input.GetFormat()) || !HasTwoPlanes(input)) return packets.Refuse();
    picture.lumaPitch = picture.chromaPitch = PlaneOf(input, 0).GetPitchInFormat(HwFormat::R8);
    const auto [layout, tiling] = DecodeLayoutOf(packets, input, tellsSwizzleMode);
    picture.layout = layout;
    picture.tiling = tiling;
    packets.Write(Packet::Picture, picture,
                  {{&Record::luma, &PlaneOf(input, 0)}, {&Record::chroma, &PlaneOf(input, 1)}});
}

}  // namespace

/// Writes the size and the kind of the stream's pictures, in the record of the session's engine. Fields with
/// a number are settings that only the engine knows; the numbers are those of the applications' properties.
void WriteFrameSize(PacketBuilder& packets, const FrameSize& frames) {
    // Fills the fields that several records have.
    const auto write = [&]<class Record>(Record record) {
        record.size = {frames.width, frames.height, frames.addedColumns, frames.addedRows};
        record.analysisMode = frames.analysis;
        if constexpr (requires { record.flag10; }) record.flag10 = frames.initFlag;
        if constexpr (requires { record.codesH264; }) {
            record.codesH264 = !frames.codesHevc;
            record.usesLastEngine = frames.usesLastEngine;
        }
        packets.Write(Packet::FrameSize, record);
    };
    switch (packets.Dialect().Engine()) {
        case PacketEngine::GenerationD: return write(packet::WideFrameSize{});
        case PacketEngine::Interface106:
            return write(packet::FrameSize106{.lumaPitch = frames.Pitch(),
                                              .chromaPitch = frames.Pitch(),
                                              .flag105 = frames.initFlag,
                                              .flag106 = frames.initFlag106});
        case PacketEngine::Decode: return write(packet::DecodeFrameSize{});
        default: return write(packet::FrameSize{});
    }
}

bool ReadsFormat(const PacketDialect& dialect, SurfaceFormat format, bool isHevc) {
    return PitchUnitsOf(format, dialect, isHevc).first != HwFormat::None;
}

/// Whether the engine can read the surface's layout. Which swizzle modes it accepts depends on its generation
/// and the codec.
bool ReadsLayout(const PacketDialect& dialect, VideoSurface& input, bool isHevc, bool tellsSwizzleMode) {
    const uint32_t mode = SwizzleModeOf(input);
    if (dialect.IsDecodeEngine()) {
        // Without a swizzle mode it reads linear NV12, and decode targets, whose formats are others.
        if (!tellsSwizzleMode)
            return input.GetFormat() != SurfaceFormat::NV12 || input.MainPlane()->IsLinear();
        return Contains({kLinear, kDisplay256, kDisplay4K, kDisplay64K}, mode);
    }
    const bool isGenerationB = dialect.Engine() == PacketEngine::GenerationB;
    if (mode == kStandard4KX) return isGenerationB || !isHevc;
    if (mode == kRendered64KX) return !isGenerationB;
    return Contains({kLinear, kStandard256, kStandard4K, kStandard64K, kStandard64KX}, mode);
}

/// Writes the values that control how thoroughly an H.264 engine searches.
void WriteH264Tuning(PacketBuilder& packets, const std::array<uint32_t, 16>& values) {
    if (packets.Dialect().Engine() != PacketEngine::GenerationD)
        return packets.Write(Packet::H264Tuning, values);
    constexpr size_t kGap = 9;  // index of a value that only generation D has; it stays 0
    std::array<uint32_t, 17> wide{};
    std::copy_n(values.begin(), kGap, wide.begin());
    std::copy(values.begin() + kGap, values.end(), wide.begin() + kGap + 1);
    packets.Write(Packet::H264Tuning, wide);
}

/// Writes where reconstructed pictures and the engine's own data lie, in the record of the session's engine.
void WriteReferencePool(PacketBuilder& packets, const ReferencePool& pool) {
    // Fills the fields that the record has. Interface 106 gets the offsets with each picture instead.
    const auto write = [&]<class Record>(Record record) {
        if constexpr (requires { record.smaller; }) {
            record.pitches = record.smallerPitches = {pool.pitch, pool.pitch};
            record.count = pool.count;
            record.pictures = pool.pictures;
            record.smaller = pool.smaller;
            std::copy_n(pool.extra.begin(), record.extra.size(), record.extra.begin());  // some have only two
        }
        if constexpr (requires { record.statistics; }) record.statistics = pool.statistics;
        if constexpr (requires { record.streams; }) record.streams = pool.streams;
        packets.Write(Packet::ReferencePool, record, {{&Record::memory, pool.memory}});
    };
    switch (packets.Dialect().Engine()) {
        case PacketEngine::GenerationD: return write(packet::NewestReferencePool{});
        case PacketEngine::GenerationB: return write(packet::OldestReferencePool{{.word8 = 1}});
        case PacketEngine::GenerationC: return write(packet::MiddleReferencePool{});
        case PacketEngine::Decode: return write(packet::DecodeReferencePool{});
        case PacketEngine::Interface106: return write(packet::ReferencePool{});
    }
}

/// Places everything one after another: the statistics, each picture with its smaller copy, the extra planes,
/// and the areas for coded pictures.
std::pair<ReferencePool, uint64_t> LayOutPool(const PoolNeeds& needs) {
    constexpr uint64_t kStep = FrameSize::kPitchStep;
    const uint64_t lumaBytes =
        AlignUp(uint64_t{needs.sampleBytes} * needs.size.Pitch() * needs.size.height, kStep);
    // With ten bits, chroma gets as much space as luma, though half would do.
    const uint64_t chromaBytes = AlignUp(needs.sampleBytes * lumaBytes / 2, kStep);
    uint64_t end = needs.statisticsBytes;
    // Returns the offset of the next `bytes`.
    const auto take = [&end](uint64_t bytes) {
        return static_cast<uint32_t>(std::exchange(end, end + bytes));
    };
    const auto takePicture = [&]() -> packet::PoolPlace {
        const uint32_t luma = take(lumaBytes);
        return {.luma = luma, .chroma = take(chromaBytes)};
    };
    ReferencePool pool{.pitch = needs.size.Pitch(), .count = needs.pictures};
    for (uint32_t i = 0; i < needs.pictures; ++i) {
        pool.pictures[i] = takePicture();
        if (needs.hasSmaller) pool.smaller[i] = takePicture();
    }
    if (needs.hasSmaller) {
        for (uint32_t& offset : pool.extra) offset = take(lumaBytes);
    }
    if (needs.streamBytes != 0) {
        for (uint32_t& offset : pool.streams) offset = take(needs.streamBytes);
    }
    return {pool, end};
}

packet::PictureType PictureTypeCode(uint32_t type) {
    using enum packet::PictureType;
    constexpr std::array kCodes{Intra, Predicted, OtherPredicted, Bidirectional};
    return kCodes[type];
}

/// Writes addresses, pitches and layout of the picture to encode, or refuses the task.
void WriteInputPicture(PacketBuilder& packets, VideoSurface& input, const PooledPicture& picture,
                       bool tellsSwizzleMode) {
    const PacketDialect& dialect = packets.Dialect();
    if (dialect.IsDecodeEngine()) {
        const packet::DecodePicture record{.type = PictureTypeCode(picture.type),
                                           .outputBytes = picture.outputBytes,
                                           .reference = picture.reference,
                                           .place = picture.place};
        return WriteDecodePicture(packets, input, record, tellsSwizzleMode);
    }
    const auto [first, chroma] = PitchUnitsOf(input.GetFormat(), dialect, picture.isHevc);
    // The engine expects two planes also for AYUV, where hosts have one: it can't read that.
    if (first == HwFormat::None || (chroma != HwFormat::None && !HasTwoPlanes(input)) ||
        !ReadsLayout(dialect, input, picture.isHevc, /*tellsSwizzleMode=*/true)) {
        return packets.Refuse();
    }
    const HwSurface& plane = PlaneOf(input, 0);
    const HwSurface* const second = chroma == HwFormat::None ? nullptr : &PlaneOf(input, 1);
    const uint32_t pitch = plane.GetPitchInFormat(first);
    // For RGB, which has no chroma plane, the engine expects half of the pitch as that of chroma.
    const uint32_t chromaPitch = second ? second->GetPitchInFormat(chroma) : pitch / 2;
    using Record = packet::Picture;
    packets.Write(Packet::Picture,
                  Record{.type = PictureTypeCode(picture.type),
                         .outputBytes = picture.outputBytes,
                         .lumaPitch = pitch,
                         .chromaPitch = chromaPitch,
                         .swizzleMode = SwizzleModeOf(input),
                         .reference = picture.reference,
                         .place = picture.place},
                  {{&Record::luma, &plane}, {&Record::chroma, second}});
}

/// Writes the picture to encode for interface 106. `picture` has everything but what describes `input`.
void WriteInputPicture106(PacketBuilder& packets, VideoSurface& input, packet::Picture106 picture,
                          bool tellsSwizzleMode) {
    WriteDecodePicture(packets, input, picture, tellsSwizzleMode);
}

/// Writes the packet with the surface that gets the reconstructed picture; an empty one without a surface.
void WriteWrittenPicture(PacketBuilder& packets, VideoSurface* surface) {
    using Record = packet::Reconstructed;
    if (!surface) return packets.Write(Packet::WrittenPicture, Record{});
    if (!HasTwoPlanes(*surface)) return packets.Refuse();
    const PacketEngine engine = packets.Dialect().Engine();
    const SurfaceFormat format = surface->GetFormat();
    // Generations C and D expect the pitch in samples, and 0 if the format isn't one that streams have. The
    // others expect it in bytes.
    const bool countsSamples = engine == PacketEngine::GenerationD || engine == PacketEngine::GenerationC;
    const bool hasTwoByteSamples = countsSamples && format == SurfaceFormat::P010;
    const HwFormat unit = hasTwoByteSamples ? HwFormat::R16 : HwFormat::R8;
    const bool hasPitch = !countsSamples || hasTwoByteSamples || format == SurfaceFormat::NV12;
    const uint32_t pitch = hasPitch ? PlaneOf(*surface, 0).GetPitchInFormat(unit) : 0;
    packets.Write(Packet::WrittenPicture,
                  Record{.isWanted = 1,
                         .chromaDistance = ChromaDistance(*surface),
                         .lumaPitch = pitch,
                         .chromaPitch = pitch},
                  {{&Record::luma, &PlaneOf(*surface, 0)}});
}

/// Writes the packet with a second picture that the engine reads; an empty one without a surface. The picture
/// has to be linear NV12.
void WriteReadPicture(PacketBuilder& packets, VideoSurface* surface) {
    using Record = packet::ReadPicture;
    using WideRecord = packet::WideReadPicture;
    if (!surface) return packets.Write(Packet::ReadPicture, Record{});
    if (surface->GetFormat() != SurfaceFormat::NV12 || SwizzleModeOf(*surface) != kLinear)
        return packets.Refuse();
    const HwSurface& luma = PlaneOf(*surface, 0);
    const HwSurface& chroma = PlaneOf(*surface, 1);
    const uint32_t pitch = luma.GetPitchInFormat(HwFormat::R8);
    const uint32_t chromaPitch = chroma.GetPitchInFormat(HwFormat::R8G8);
    if (packets.Dialect().Engine() == PacketEngine::GenerationD) {
        packets.Write(Packet::ReadPicture,
                      WideRecord{.isThere = 1, .lumaPitch = pitch, .chromaPitch = chromaPitch},
                      {{&WideRecord::luma, &luma}, {&WideRecord::chroma, &chroma}});
    } else {
        packets.Write(Packet::ReadPicture,
                      Record{.isThere = 1,
                             .chromaDistance = ChromaDistance(*surface),
                             .lumaPitch = pitch,
                             .chromaPitch = chromaPitch},
                      {{&Record::luma, &luma}});
    }
}

/// Writes the packet with a buffer that the engine reads.
void WriteReadBuffer(PacketBuilder& packets, VideoSurface* surface) {
    packets.Write(Packet::ReadBuffer, packet::FurtherBuffer{.isThere = surface != nullptr},
                  {{&packet::FurtherBuffer::address, surface ? surface->MainPlane() : nullptr}});
}

/// Writes the packet with a QP for each block. `mode`: how the engine uses it; 0: not at all.
void WriteQpMap(PacketBuilder& packets, uint32_t mode, VideoSurface* surface) {
    packet::QpMap record{.mode = mode};
    const HwSurface* const map = mode != 0 && surface ? surface->MainPlane() : nullptr;
    if (map) record.pitch = map->GetPitchInFormat(HwFormat::R32);
    packets.Write(Packet::QpMap, record, {{&packet::QpMap::address, map}});
}

/// Writes the packet with a buffer into which the engine writes data of its own, if `isOn`.
void WriteWrittenBuffer(PacketBuilder& packets, bool isOn, VideoSurface* surface) {
    packets.Write(Packet::WrittenBuffer, packet::FurtherBuffer{.isThere = isOn},
                  {{&packet::FurtherBuffer::address, isOn && surface ? surface->MainPlane() : nullptr}});
}

}  // namespace mmd
