#include "encode/newer/engine/picture_packets.h"

#include <algorithm>
#include <initializer_list>

#include "encode/framework/picture_planes.h"

namespace mmd {
namespace {

/// The surface's swizzle mode; 0 (linear) also on GPUs without such modes.
uint32_t SwizzleModeOf(VideoSurface& surface) {
    const uint32_t mode = surface.MainPlane()->swizzleMode;
    return mode < kNoSwizzleMode ? mode : 0;
}

bool Contains(std::initializer_list<uint32_t> values, uint32_t value) {
    return std::ranges::find(values, value) != values.end();
}

/// The formats in whose elements an engine wants the pitches of a picture's planes.
struct InputPitches {
    HwFormat first = HwFormat::None;   ///< none: the engine can't read the picture
    HwFormat chroma = HwFormat::None;  ///< none: the picture has one plane
};

InputPitches PitchesOf(SurfaceFormat format, const PacketDialect& dialect, bool isHevc) {
    constexpr InputPitches kBytes{HwFormat::R8, HwFormat::R8G8};
    // Generation B is told no format: it reads all pictures as NV12.
    if (dialect.Engine() == PacketEngine::GenerationB) return IsNv12Layout(format) ? kBytes : InputPitches{};
    switch (format) {
        case SurfaceFormat::ARGB8888:
        case SurfaceFormat::ABGR8888:
            return {.first = HwFormat::R8G8B8A8};
        case SurfaceFormat::RGB2101010:
            return {.first = HwFormat::R10G10B10A2};
        case SurfaceFormat::R16G16B16A16F:
            return {.first = HwFormat::R16G16B16A16};
        case SurfaceFormat::NV12Tiled:
            return isHevc ? InputPitches{} : kBytes;
        case SurfaceFormat::NV12:
        case SurfaceFormat::AYUV8888:
            return kBytes;
        case SurfaceFormat::AYUV2101010:
        case SurfaceFormat::P010:
            return {HwFormat::R16, HwFormat::R16G16};
        default:
            return {};
    }
}

/// The codes for a picture's layout in the decode engine's packets: a layout and a tiling, or 0 and a swizzle
/// mode. Refuses the task if the engine can't read the layout.
std::array<uint32_t, 2> DecodeLayout(PacketBuilder& packets, VideoSurface& input, bool tellsSwizzleMode) {
    if (tellsSwizzleMode) {
        if (!ReadsLayout(packets.Dialect(), input, true, true)) packets.Refuse();
        return {0, SwizzleModeOf(input)};
    }
    const bool isTiled = Contains(
        {static_cast<uint32_t>(SurfaceFormat::NV12Tiled), static_cast<uint32_t>(SurfaceFormat::NV12Stacked)},
        static_cast<uint32_t>(input.GetFormat()));
    if (isTiled) return {2, 4};  // the layout of decode targets
    return {0, 0};
}

}  // namespace

/// Writes the frame size in the record of the session's engine. Flags with a number are settings that only
/// the engine knows, numbered as the applications' properties.
void WriteFrameSize(PacketBuilder& packets, const FrameSize& frames) {
    const packet::PictureSize size{.width = frames.width,
                                   .height = frames.height,
                                   .addedColumns = frames.addedColumns,
                                   .addedRows = frames.addedRows};
    const auto write = [&](const auto& record) { packets.Write(Packet::FrameSize, record); };
    switch (packets.Dialect().Engine()) {
        case PacketEngine::GenerationD:
            return write(packet::WideFrameSize{.codesH264 = !frames.codesHevc,
                                               .size = size,
                                               .analysisMode = frames.analysis,
                                               .flag10 = frames.flag,
                                               .isLastInstance = frames.isLastInstance});
        case PacketEngine::Interface106:
            return write(packet::FrameSize106{.size = size,
                                              .lumaPitch = frames.Pitch(),
                                              .chromaPitch = frames.Pitch(),
                                              .analysisMode = frames.analysis,
                                              .flag105 = frames.flag,
                                              .flag106 = frames.isLastInstance});
        case PacketEngine::Decode:
            return write(packet::DecodeFrameSize{
                .size = size, .analysisMode = frames.analysis, .flag10 = frames.flag});
        default:
            return write(packet::FrameSize{.codesH264 = !frames.codesHevc,
                                           .size = size,
                                           .analysisMode = frames.analysis,
                                           .flag10 = frames.flag,
                                           .isLastInstance = frames.isLastInstance});
    }
}

bool ReadsFormat(const PacketDialect& dialect, SurfaceFormat format, bool isHevc) {
    return PitchesOf(format, dialect, isHevc).first != HwFormat::None;
}

/// Whether the engine can read the surface's layout. Each accepts different swizzle modes.
bool ReadsLayout(const PacketDialect& dialect, VideoSurface& input, bool isHevc, bool tellsSwizzleMode) {
    const uint32_t mode = SwizzleModeOf(input);
    if (dialect.IsDecodeEngine()) {
        // Without a swizzle mode it reads linear pictures and its own decode targets.
        if (!tellsSwizzleMode)
            return input.GetFormat() != SurfaceFormat::NV12 || input.MainPlane()->IsLinear();
        return Contains({0, 2, 6, 10}, mode);  // linear, and blocks in the order of displays
    }
    // The others are linear, and blocks of 256 bytes, 4 KiB and 64 KiB in standard order.
    constexpr uint32_t kStandard4KX = 21, kRendered64KX = 27;
    const bool isB = dialect.Engine() == PacketEngine::GenerationB;
    if (mode == kStandard4KX) return isB || !isHevc;
    if (mode == kRendered64KX) return !isB;
    return Contains({0, 1, 5, 9, 25}, mode);
}

/// Writes the values that control how thoroughly an H.264 engine searches.
void WriteH264Tuning(PacketBuilder& packets, const std::array<uint32_t, 16>& values) {
    if (packets.Dialect().Engine() != PacketEngine::GenerationD)
        return packets.Write(Packet::H264Tuning, values);
    constexpr size_t kGap = 9;  // generation D has one more value there, which stays 0
    std::array<uint32_t, 17> wide{};
    std::copy_n(values.begin(), kGap, wide.begin());
    std::copy(values.begin() + kGap, values.end(), wide.begin() + kGap + 1);
    packets.Write(Packet::H264Tuning, wide);
}

/// Writes where the reconstructed pictures lie, in the record of the session's engine.
void WriteReferencePool(PacketBuilder& packets, const ReferencePool& pool) {
    const packet::PoolPitches pitches{pool.pitch, pool.pitch};
    const auto& [first, second, third] = pool.extra;
    // The records begin alike. That of interface 106 has only the address.
    const auto write = [&]<class Record>(Record record) {
        if constexpr (requires { record.smaller; }) {
            record.pitches = record.smallerPitches = pitches;
            record.count = pool.count;
            record.pictures = pool.pictures;
            record.smaller = pool.smaller;
        }
        packets.Write(Packet::ReferencePool, record, {{&Record::memory, pool.memory}});
    };
    switch (packets.Dialect().Engine()) {
        case PacketEngine::GenerationD: {
            packet::NewestReferencePool record;
            record.extra = pool.extra;
            record.statistics = pool.statistics;
            record.streams = pool.streams;
            return write(record);
        }
        case PacketEngine::GenerationB: {
            packet::OldestReferencePool record;
            record.word8 = 1;  // the engine expects it; what it means isn't known
            record.extra = {first, second};
            record.statistics = pool.statistics;
            return write(record);
        }
        case PacketEngine::GenerationC: {
            packet::MiddleReferencePool record;
            record.statistics = pool.statistics;
            record.extra = pool.extra;
            return write(record);
        }
        case PacketEngine::Decode:
            return write(packet::DecodeReferencePool{.extra = {first, second}});
        case PacketEngine::Interface106:
            return write(packet::ReferencePool{});
    }
}

/// Places everything one after another: statistics, pictures with their smaller copies, and further areas.
std::pair<ReferencePool, uint64_t> LayOutPool(const PoolNeeds& needs) {
    constexpr uint64_t kStep = FrameSize::kPitchStep;
    const uint64_t lumaBytes =
        AlignUp(uint64_t{needs.sampleBytes} * needs.size.Pitch() * needs.size.height, kStep);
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
        if (!IsNv12Layout(input.GetFormat()) || !HasTwoPlanes(input)) return packets.Refuse();
        const uint32_t pitch = PlaneOf(input, 0).GetPitchInFormat(HwFormat::R8);
        const auto [layout, tiling] = DecodeLayout(packets, input, tellsSwizzleMode);
        using Record = packet::DecodePicture;
        return packets.Write(Packet::Picture,
                             Record{.type = PictureTypeCode(picture.type),
                                    .outputBytes = picture.outputBytes,
                                    .lumaPitch = pitch,
                                    .chromaPitch = pitch,
                                    .layout = layout,
                                    .tiling = tiling,
                                    .reference = picture.reference,
                                    .place = picture.place},
                             {{&Record::luma, &PlaneOf(input, 0)}, {&Record::chroma, &PlaneOf(input, 1)}});
    }
    const auto [first, chroma] = PitchesOf(input.GetFormat(), dialect, picture.isHevc);
    // The engine expects two planes also for AYUV, where hosts have one: it can't read that.
    if (first == HwFormat::None || (chroma != HwFormat::None && !HasTwoPlanes(input)) ||
        !ReadsLayout(dialect, input, picture.isHevc, /*tellsSwizzleMode=*/true)) {
        return packets.Refuse();
    }
    const HwSurface& plane = PlaneOf(input, 0);
    const HwSurface* const second = chroma == HwFormat::None ? nullptr : &PlaneOf(input, 1);
    const uint32_t pitch = plane.GetPitchInFormat(first);
    using Record = packet::Picture;
    packets.Write(Packet::Picture,
                  Record{.type = PictureTypeCode(picture.type),
                         .outputBytes = picture.outputBytes,
                         .lumaPitch = pitch,
                         .chromaPitch = second ? second->GetPitchInFormat(chroma) : pitch / 2,
                         .swizzleMode = SwizzleModeOf(input),
                         .reference = picture.reference,
                         .place = picture.place},
                  {{&Record::luma, &plane}, {&Record::chroma, second}});
}

/// Writes the picture to encode for interface 106, whose record has everything but the input already.
void WriteInputPicture106(PacketBuilder& packets, VideoSurface& input, packet::Picture106 picture,
                          bool tellsSwizzleMode) {
    if (!IsNv12Layout(input.GetFormat()) || !HasTwoPlanes(input)) return packets.Refuse();
    picture.lumaPitch = picture.chromaPitch = PlaneOf(input, 0).GetPitchInFormat(HwFormat::R8);
    const auto [layout, tiling] = DecodeLayout(packets, input, tellsSwizzleMode);
    picture.layout = layout;
    picture.tiling = tiling;
    using Record = packet::Picture106;
    packets.Write(Packet::Picture, picture,
                  {{&Record::luma, &PlaneOf(input, 0)}, {&Record::chroma, &PlaneOf(input, 1)}});
}

/// Writes the packet with the surface that gets the reconstructed picture; an empty one without a surface.
void WriteWrittenPicture(PacketBuilder& packets, VideoSurface* surface) {
    using Record = packet::Reconstructed;
    if (!surface) return packets.Write(Packet::WrittenPicture, Record{});
    if (!HasTwoPlanes(*surface)) return packets.Refuse();
    const PacketEngine engine = packets.Dialect().Engine();
    const SurfaceFormat format = surface->GetFormat();
    // These engines expect the pitch in samples, and only of formats that the stream can have.
    const bool countsSamples = engine == PacketEngine::GenerationD || engine == PacketEngine::GenerationC;
    const bool isWide = countsSamples && format == SurfaceFormat::P010;
    const bool isKnown = !countsSamples || isWide || format == SurfaceFormat::NV12;
    const uint32_t pitch =
        isKnown ? PlaneOf(*surface, 0).GetPitchInFormat(isWide ? HwFormat::R16 : HwFormat::R8) : 0;
    packets.Write(Packet::WrittenPicture,
                  Record{.isWanted = 1,
                         .chromaDistance = ChromaDistance(*surface),
                         .lumaPitch = pitch,
                         .chromaPitch = pitch},
                  {{&Record::luma, &PlaneOf(*surface, 0)}});
}

/// Writes the packet with a second picture for the engine; an empty one without a surface.
void WriteReadPicture(PacketBuilder& packets, VideoSurface* surface) {
    using Record = packet::ReadPicture;
    using WideRecord = packet::WideReadPicture;
    if (!surface) return packets.Write(Packet::ReadPicture, Record{});
    if (surface->GetFormat() != SurfaceFormat::NV12 || SwizzleModeOf(*surface) != 0) return packets.Refuse();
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

void WriteWrittenBuffer(PacketBuilder& packets, bool isOn, VideoSurface* surface) {
    packets.Write(Packet::WrittenBuffer, packet::FurtherBuffer{.isThere = isOn},
                  {{&packet::FurtherBuffer::address, isOn && surface ? surface->MainPlane() : nullptr}});
}

}  // namespace mmd
