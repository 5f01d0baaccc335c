#include "encode/newer/engine/picture_packets.h"

#include <algorithm>
#include <initializer_list>

#include "encode/framework/picture_planes.h"

namespace mmd {
namespace {

constexpr const HwSurface* kNoPlane = nullptr;

/// Fields of a packet with long lists.
class FieldList {
public:
    FieldList& Add(std::initializer_list<PacketField> fields) {
        for (const PacketField& field : fields) fields_[count_++] = field;
        return *this;
    }
    FieldList& Add(std::span<const PoolPlace, ReferencePool::kMost> places) {
        for (const auto& [luma, chroma] : places) Add({luma, chroma});
        return *this;
    }
    std::span<const PacketField> Fields() const { return std::span(fields_).first(count_); }

private:
    std::array<PacketField, 160> fields_;
    size_t count_ = 0;
};

uint32_t SwizzleModeOf(VideoSurface& surface) {
    const uint32_t mode = surface.MainPlane()->swizzleMode;
    return mode < kNoSwizzleMode ? mode : 0;
}

bool Contains(std::initializer_list<uint32_t> values, uint32_t value) {
    return std::ranges::find(values, value) != values.end();
}

struct InputPitches {
    HwFormat first = HwFormat::None;
    HwFormat chroma = HwFormat::None;  ///< none: the picture has one plane
};

InputPitches PitchesOf(SurfaceFormat format, const PacketDialect& dialect, bool isHevc) {
    constexpr InputPitches kBytes{HwFormat::R8, HwFormat::R8G8};
    // This engine takes all pictures for NV12.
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

bool ReadsSwizzleMode(uint32_t mode, PacketEngine engine, bool isHevc) {
    constexpr uint32_t kSmallX = 21, kRotatedX = 27;
    const bool isB = engine == PacketEngine::GenerationB;
    if (mode == kSmallX) return isB || !isHevc;
    if (mode == kRotatedX) return !isB;
    return Contains({0, 1, 5, 9, 25}, mode);
}

/// How the decode engine is told about a picture's layout.
std::array<uint32_t, 2> DecodeLayout(PacketBuilder& packets, VideoSurface& input, bool tellsSwizzleMode) {
    if (tellsSwizzleMode) {
        const uint32_t mode = SwizzleModeOf(input);
        if (!Contains({0, 2, 6, 10}, mode)) packets.Refuse();
        return {0, mode};
    }
    const bool isTiled = Contains(
        {static_cast<uint32_t>(SurfaceFormat::NV12Tiled), static_cast<uint32_t>(SurfaceFormat::NV12Stacked)},
        static_cast<uint32_t>(input.GetFormat()));
    if (isTiled) return {2, 4};
    return {0, 0};
}

}  // namespace

void WriteFrameSize(PacketBuilder& packets, const FrameSize& size) {
    const auto& [width, height, columns, rows, analysis, flag, second, codesHevc] = size;
    switch (packets.Dialect().Engine()) {
        case PacketEngine::GenerationD:
            packets.Write(Packet::FrameSize,
                          {!codesHevc, width, height, columns, rows, analysis, flag, 0, second});
            break;
        case PacketEngine::Interface106:
            packets.Write(Packet::FrameSize, {1, width, height, columns, rows, 0, 0, size.Pitch(),
                                              size.Pitch(), analysis, flag, second});
            break;
        case PacketEngine::Decode:
            packets.Write(Packet::FrameSize, {width, height, columns, rows, analysis, flag});
            break;
        default:
            packets.Write(Packet::FrameSize,
                          {!codesHevc, width, height, columns, rows, analysis, flag, second});
    }
}

bool ReadsFormat(const PacketDialect& dialect, SurfaceFormat format, bool isHevc) {
    return PitchesOf(format, dialect, isHevc).first != HwFormat::None;
}

void WriteH264Tuning(PacketBuilder& packets, const std::array<PacketField, 16>& values) {
    if (packets.Dialect().Engine() != PacketEngine::GenerationD)
        return packets.Write(Packet::H264Tuning, values);
    constexpr size_t kGap = 9;  // a word of the newest engine's own
    std::array<PacketField, 17> fields;
    std::ranges::copy(std::span(values).first(kGap), fields.begin());
    fields[kGap] = 0;
    std::ranges::copy(std::span(values).subspan(kGap), fields.begin() + kGap + 1);
    packets.Write(Packet::H264Tuning, fields);
}

void WriteReferencePool(PacketBuilder& packets, const ReferencePool& pool) {
    const uint32_t pitch = pool.pitch;
    const auto& [first, second, third] = pool.extra;
    FieldList list;
    list.Add({pool.memory});
    switch (packets.Dialect().Engine()) {
        case PacketEngine::GenerationD:
            list.Add({0, pitch, pitch, pool.count}).Add(pool.pictures);
            list.Add({0, pitch, pitch}).Add(pool.smaller);
            list.Add({first, second, third, pool.statistics, pool.streams[0], pool.streams[1]});
            break;
        case PacketEngine::GenerationB:
            list.Add({1, pitch, pitch, pool.count}).Add(pool.pictures);
            list.Add({pitch, pitch}).Add(pool.smaller).Add({first, second, pool.statistics});
            break;
        case PacketEngine::GenerationC:
            list.Add({0, pitch, pitch, pool.count}).Add(pool.pictures);
            list.Add({pitch, pitch}).Add(pool.smaller);
            list.Add({0, 0, pool.statistics, first, second, third});
            break;
        case PacketEngine::Decode:
            list.Add({0, 0, pitch, pitch, pool.count}).Add(pool.pictures);
            list.Add({pitch, pitch}).Add(pool.smaller).Add({first, second});
            break;
        case PacketEngine::Interface106:
            break;
    }
    packets.Write(Packet::ReferencePool, list.Fields());
}

std::pair<ReferencePool, uint64_t> LayOutPool(const PoolNeeds& needs) {
    constexpr uint64_t kStep = FrameSize::kPitchStep;
    const uint64_t lumaBytes =
        AlignUp(uint64_t{needs.sampleBytes} * needs.size.Pitch() * needs.size.height, kStep);
    const uint64_t chromaBytes = AlignUp(needs.sampleBytes * lumaBytes / 2, kStep);
    uint64_t end = needs.statisticsBytes;
    const auto take = [&end](uint64_t bytes) {
        return static_cast<uint32_t>(std::exchange(end, end + bytes));
    };
    const auto takePicture = [&]() -> PoolPlace {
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

uint32_t PictureTypeCode(uint32_t type) {
    constexpr std::array<uint32_t, 4> kCodes{2, 1, 3, 0};
    return kCodes[type];
}

void WriteInputPicture(PacketBuilder& packets, VideoSurface& input, const PooledPicture& picture,
                       bool tellsSwizzleMode) {
    const PacketDialect& dialect = packets.Dialect();
    const uint32_t type = PictureTypeCode(picture.type);
    if (dialect.IsDecodeEngine()) {
        if (!IsNv12Layout(input.GetFormat()) || !HasTwoPlanes(input)) return packets.Refuse();
        const uint32_t pitch = PlaneOf(input, 0).GetPitchInFormat(HwFormat::R8);
        const auto [layout, tiling] = DecodeLayout(packets, input, tellsSwizzleMode);
        packets.Write(Packet::Picture, {type, picture.outputBytes, &PlaneOf(input, 0), &PlaneOf(input, 1),
                                        pitch, pitch, layout, tiling, picture.reference, picture.place});
        return;
    }
    const auto [first, chroma] = PitchesOf(input.GetFormat(), dialect, picture.isHevc);
    const uint32_t swizzleMode = SwizzleModeOf(input);
    if (first == HwFormat::None || (chroma != HwFormat::None && !HasTwoPlanes(input)) ||
        !ReadsSwizzleMode(swizzleMode, dialect.Engine(), picture.isHevc)) {
        return packets.Refuse();
    }
    const HwSurface& plane = PlaneOf(input, 0);
    const HwSurface* const second = chroma == HwFormat::None ? kNoPlane : &PlaneOf(input, 1);
    const uint32_t pitch = plane.GetPitchInFormat(first);
    packets.Write(Packet::Picture, {type, picture.outputBytes, &plane, second, pitch,
                                    second ? second->GetPitchInFormat(chroma) : pitch / 2, swizzleMode,
                                    picture.reference, picture.place});
}

void WritePlacedPicture(PacketBuilder& packets, VideoSurface& input, const PlacedPicture& picture,
                        bool tellsSwizzleMode) {
    if (!IsNv12Layout(input.GetFormat()) || !HasTwoPlanes(input)) return packets.Refuse();
    const uint32_t pitch = PlaneOf(input, 0).GetPitchInFormat(HwFormat::R8);
    const auto [layout, tiling] = DecodeLayout(packets, input, tellsSwizzleMode);
    packets.Write(Packet::Picture, {picture.outputBytes,
                                    &PlaneOf(input, 0),
                                    &PlaneOf(input, 1),
                                    0,
                                    0,
                                    pitch,
                                    pitch,
                                    layout,
                                    tiling,
                                    PictureTypeCode(picture.type),
                                    picture.reference.luma,
                                    picture.reference.chroma,
                                    picture.place.luma,
                                    0,
                                    picture.place.chroma,
                                    picture.extra.luma,
                                    picture.extra.chroma,
                                    picture.smallerPlace.luma,
                                    picture.smallerPlace.chroma,
                                    picture.smallerReference.luma,
                                    picture.smallerReference.chroma});
}

void WriteWrittenPicture(PacketBuilder& packets, VideoSurface* surface) {
    if (!surface) return packets.Write(Packet::WrittenPicture, {0});
    if (!HasTwoPlanes(*surface)) return packets.Refuse();
    const PacketEngine engine = packets.Dialect().Engine();
    const SurfaceFormat format = surface->GetFormat();
    const bool countsSamples = engine == PacketEngine::GenerationD || engine == PacketEngine::GenerationC;
    const bool isWide = countsSamples && format == SurfaceFormat::P010;
    const bool isKnown = !countsSamples || isWide || format == SurfaceFormat::NV12;
    const uint32_t pitch =
        isKnown ? PlaneOf(*surface, 0).GetPitchInFormat(isWide ? HwFormat::R16 : HwFormat::R8) : 0;
    packets.Write(Packet::WrittenPicture, {1, &PlaneOf(*surface, 0), ChromaDistance(*surface), pitch, pitch});
}

void WriteReadPicture(PacketBuilder& packets, VideoSurface* surface) {
    if (!surface) return packets.Write(Packet::ReadPicture, {0});
    if (surface->GetFormat() != SurfaceFormat::NV12 || SwizzleModeOf(*surface) != 0) return packets.Refuse();
    const HwSurface& luma = PlaneOf(*surface, 0);
    const HwSurface& chroma = PlaneOf(*surface, 1);
    const uint32_t pitch = luma.GetPitchInFormat(HwFormat::R8);
    const uint32_t chromaPitch = chroma.GetPitchInFormat(HwFormat::R8G8);
    if (packets.Dialect().Engine() == PacketEngine::GenerationD) {
        packets.Write(Packet::ReadPicture, {1, &luma, &chroma, pitch, chromaPitch});
    } else {
        packets.Write(Packet::ReadPicture, {1, &luma, ChromaDistance(*surface), pitch, chromaPitch});
    }
}

void WriteReadBuffer(PacketBuilder& packets, VideoSurface* surface) {
    packets.Write(Packet::ReadBuffer, {surface != nullptr, surface ? surface->MainPlane() : kNoPlane});
}

void WriteQpMap(PacketBuilder& packets, uint32_t mode, VideoSurface* surface) {
    if (mode == 0 || !surface) return packets.Write(Packet::QpMap, {mode});
    const HwSurface* const map = surface->MainPlane();
    packets.Write(Packet::QpMap, {mode, map, map->GetPitchInFormat(HwFormat::R32)});
}

void WriteWrittenBuffer(PacketBuilder& packets, bool isOn, VideoSurface* surface) {
    packets.Write(Packet::WrittenBuffer, {isOn, isOn && surface ? surface->MainPlane() : kNoPlane});
}

}  // namespace mmd
