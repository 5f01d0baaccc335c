#include "simulator/gpu/engines/vp9_picture.h"

#include <algorithm>
#include <new>
#include <vpx/vp8dx.h>
#include <vpx/vpx_decoder.h>

namespace sim {
namespace {

constexpr size_t kRecordBytes = 116, kSegmentBytes = 2356;

/// Places in the picture record.
constexpr size_t kVp9Surface = 6, kLevel = 8, kLevels = 10, kSlots = 83, kVp9ReferenceList = 91,
                 kSignBiases = 94;
/// Places in the other buffer.
constexpr size_t kFeatures = 2304, kTreeProbabilities = 2336, kPredictionProbabilities = 2343,
                 kAbsolute = 2346, kMasks = 2347;

vp9::Segmentation ReadSegmentation(uint32_t flags, ByteView buffer) {
    vp9::Segmentation segmentation;
    segmentation.enabled = flags >> 7 & 1;
    if (!segmentation.enabled) return segmentation;
    segmentation.updateMap = flags >> 8 & 1;
    segmentation.temporalUpdate = flags >> 9 & 1;
    segmentation.absoluteValues = ReadU8(buffer, kAbsolute) != 0;
    for (size_t i = 0; i < 7; ++i) {
        segmentation.treeProbabilities[i] = static_cast<uint8_t>(ReadU8(buffer, kTreeProbabilities + i));
    }
    for (size_t i = 0; i < 3; ++i) {
        segmentation.predictionProbabilities[i] =
            static_cast<uint8_t>(ReadU8(buffer, kPredictionProbabilities + i));
    }
    for (size_t i = 0; i < segmentation.segments.size(); ++i) {
        const uint32_t word = ReadU32(buffer, kFeatures + 4 * i), mask = ReadU8(buffer, kMasks + i);
        const std::array<int32_t, vp9::Segment::kFeatures> values{static_cast<int16_t>(word),
                                                                  static_cast<int8_t>(word >> 16),
                                                                  static_cast<int32_t>(word >> 24 & 3), 0};
        for (size_t feature = 0; feature < values.size(); ++feature) {
            if (mask >> feature & 1) segmentation.segments[i].features[feature] = values[feature];
        }
    }
    return segmentation;
}

vp9::FrameHeader ReadFrame(const MessageView& message, ByteView record, ByteView buffer) {
    const uint32_t flags = ReadU32(record, 0);
    const auto delta = [record](size_t offset) { return static_cast<int8_t>(ReadU8(record, offset)); };
    vp9::FrameHeader header;
    header.bitDepth = message.BitDepth();
    header.profile = header.bitDepth > 8 ? 2 : 0;
    header.size = {message.Width(), message.Height()};
    header.inter = flags >> 1 & 1;
    header.errorResilient = flags >> 2 & 1;
    header.intraOnly = flags >> 3 & 1;
    header.highPrecisionVectors = flags >> 4 & 1;
    header.refreshContext = flags >> 5 & 1;
    header.parallelDecoding = flags >> 6 & 1;
    header.contextIndex = ReadU8(record, 4);
    header.resetContext = ReadU8(record, 5);
    header.interpolation = ReadU8(record, 7);
    header.filter.level = ReadU8(record, kLevel);
    header.filter.sharpness = ReadU8(record, 9);
    header.filter.deltasEnabled = flags >> 11 & 1;
    header.quantizer = ReadU8(record, 74);
    header.lumaDcDelta = delta(75);
    header.chromaAcDelta = delta(76);
    header.chromaDcDelta = delta(77);
    header.log2TileColumns = ReadU8(record, 78);
    header.log2TileRows = ReadU8(record, 79);
    header.compressedBytes = ReadU32(record, 108);
    header.segmentation = ReadSegmentation(flags, buffer);
    return header;
}

bool IsSound(const vp9::FrameHeader& header) {
    const auto isSmall = [](int32_t delta) { return std::abs(delta) < 16; };
    return header.size.width > 0 && header.size.width <= 0x10000 && header.size.height > 0 &&
           header.size.height <= 0x10000 && header.filter.level < 64 && header.contextIndex < 4 &&
           header.resetContext < 4 && header.interpolation <= 4 && isSmall(header.lumaDcDelta) &&
           isSmall(header.chromaDcDelta) && isSmall(header.chromaAcDelta);
}

/// The filter's strength for a segment, before the deltas of references and modes.
int GetSegmentLevel(const vp9::FrameHeader& header, size_t segment) {
    const auto& own = header.segmentation.segments[segment].features[1];
    const auto level = static_cast<int>(header.filter.level);
    if (!header.segmentation.enabled || !own) return level;
    return std::clamp(header.segmentation.absoluteValues ? *own : level + *own, 0, 63);
}

}  // namespace

Vp9Picture::Vp9Picture() : decoder_(std::make_unique<vpx_codec_ctx>()), hidden_(nullptr, vpx_img_free) {
    surfaces_.fill(kNoSurface);
    if (vpx_codec_dec_init(decoder_.get(), vpx_codec_vp9_dx(), nullptr, 0) != VPX_CODEC_OK) {
        throw std::bad_alloc();
    }
}

Vp9Picture::~Vp9Picture() { vpx_codec_destroy(decoder_.get()); }

std::optional<PlanarPicture> Vp9Picture::Decode(const MessageView& message, ByteView bitstream,
                                                ByteView segments, Complaints& complaints) {
    const ByteView record = message.Record();
    if (record.size() < kRecordBytes || segments.size() < kSegmentBytes) {
        complaints.push_back("the message has no picture record, or the segments' buffer is missing");
        return {};
    }
    vp9::FrameHeader header = ReadFrame(message, record, segments);
    const uint32_t headerBytes = ReadU32(record, 112);
    if (!IsSound(header)) {
        complaints.push_back("the record holds impossible values");
        return {};
    }
    if (!FindFilterDeltas(record, header)) {
        complaints.push_back("no deltas lead to these filter levels");
        return {};
    }
    // What the surface held before is gone.
    std::ranges::replace(surfaces_, ReadU8(record, kVp9Surface), kNoSurface);

    // The message doesn't say whether the picture is shown, and which slots it goes into.
    vp9::FrameHeader coded;
    if (headerBytes > bitstream.size() || !vp9::ReadHeader(bitstream, {}, coded)) {
        complaints.damage = kIsDamaged;
        return {};
    }
    header.shown = coded.shown;
    header.refreshedSlots = ChooseSlots(record, coded);
    if (header.refreshedSlots == 0 && (coded.refreshedSlots != 0 || !coded.shown)) {
        complaints.damage = "the stream needs more pictures than it has slots";
        return {};
    }
    if (!header.IsIntra() && !FindReferences(record, header)) {
        complaints.damage = kLacksReference;
        return {};
    }

    constexpr uint32_t kUsesPreviousVectors = 1 << 13;
    if (!lastShown_ && (ReadU32(record, 0) & kUsesPreviousVectors)) ShowHidden();
    ByteList frame = vp9::WriteHeader(header);
    const ByteView rest = bitstream.subspan(headerBytes);
    frame.insert(frame.end(), rest.begin(), rest.end());
    const vpx_image* image = Run(frame);
    if (!image && !header.shown) image = FetchHidden(header);
    if (!image) {
        complaints.damage = kIsDamaged;
        return {};
    }
    for (size_t slot = 0; slot < surfaces_.size(); ++slot) {
        if (header.refreshedSlots >> slot & 1) surfaces_[slot] = ReadU8(record, kVp9Surface);
    }
    lastShown_ = header.shown;

    PlanarPicture picture{.planes = {}, .bitDepth = image->bit_depth};
    for (size_t i = 0; i < picture.planes.size(); ++i) {
        const uint32_t shift = i == 0 ? 0 : 1;
        picture.planes[i] = {image->planes[i], static_cast<size_t>(image->stride[i]),
                             (header.size.width + shift) >> shift, (header.size.height + shift) >> shift};
    }
    return picture;
}

uint32_t Vp9Picture::ChooseSlots(ByteView record, const vp9::FrameHeader& coded) const {
    if (!coded.inter) return 0xFF;
    if (coded.refreshedSlots == 0 && coded.shown) return 0;
    const auto isNeeded = [&](uint32_t surface) {
        for (size_t i = 0; i < surfaces_.size(); ++i) {
            if (!(coded.refreshedSlots >> i & 1) && ReadU8(record, kSlots + i) == surface) return true;
        }
        return false;
    };
    // A picture in the slot for hidden ones has another besides, so that the next may take its place.
    const auto kept = std::span(surfaces_).subspan(kHiddenSlot + 1);
    for (size_t slot = kHiddenSlot + 1; slot < surfaces_.size(); ++slot) {
        const bool isLast = std::ranges::count(kept, surfaces_[slot]) == 1;
        if (isLast && isNeeded(surfaces_[slot])) continue;
        return 1u << slot | (coded.shown ? 0 : 1u << kHiddenSlot);
    }
    return 0;
}

/// The message names surfaces, the stream the decoder's slots.
bool Vp9Picture::FindReferences(ByteView record, vp9::FrameHeader& header) const {
    for (size_t i = 0; i < header.references.size(); ++i) {
        const uint32_t surface = ReadU8(record, kVp9ReferenceList + i);
        const auto found = std::ranges::find(surfaces_, surface);
        if (surface == kNoSurface || found == surfaces_.end()) return false;
        header.references[i] = static_cast<uint32_t>(found - surfaces_.begin());
        header.signBiases[i] = ReadU8(record, kSignBiases + i) != 0;
    }
    return true;
}

/// The message has the filter's levels for each segment, reference and mode, the stream only what is added
/// for a reference or a mode. Any values that lead to the same levels will do.
bool Vp9Picture::FindFilterDeltas(ByteView record, vp9::FrameHeader& header) const {
    vp9::LoopFilter& filter = header.filter;
    if (filter.level == 0 || !filter.deltasEnabled) return true;
    constexpr int kMost = 63;
    const int step = 1 << (filter.level >> 5);
    const auto fits = [&](size_t reference, size_t mode, int delta) {
        for (size_t segment = 0; segment < 8; ++segment) {
            const int level = std::clamp(GetSegmentLevel(header, segment) + delta * step, 0, kMost);
            const auto told = static_cast<int>(ReadU8(record, kLevels + 8 * segment + 2 * reference + mode));
            if (level != told) return false;
        }
        return true;
    };
    const auto find = [](auto isRight) -> std::optional<int8_t> {
        for (int8_t size = 0; size <= kMost; ++size) {
            if (isRight(size)) return size;
            if (isRight(-size)) return static_cast<int8_t>(-size);
        }
        return {};
    };
    const auto intra = find([&](int delta) { return fits(0, 0, delta); });
    if (!intra) return false;
    filter.referenceDeltas[0] = *intra;
    filter.modeDeltas[0] = 0;
    const auto second = find([&](int modeDelta) {
        filter.modeDeltas[1] = static_cast<int8_t>(modeDelta);
        for (size_t reference = 1; reference < 4; ++reference) {
            const auto delta = find([&](int value) {
                return fits(reference, 0, value) && fits(reference, 1, value + modeDelta);
            });
            if (!delta) return false;
            filter.referenceDeltas[reference] = *delta;
        }
        return true;
    });
    return second.has_value();
}

void Vp9Picture::ShowHidden() {
    vp9::FrameHeader header;
    header.existing = 0;
    Run(vp9::WriteHeader(header));
}

const vpx_image* Vp9Picture::Run(ByteView frame) {
    const auto* const data = reinterpret_cast<const uint8_t*>(frame.data());
    const vpx_codec_err_t result =
        vpx_codec_decode(decoder_.get(), data, static_cast<unsigned>(frame.size()), nullptr, 0);
    if (result != VPX_CODEC_OK) surfaces_.fill(kNoSurface);
    vpx_codec_iter_t next = nullptr;
    return result == VPX_CODEC_OK ? vpx_codec_get_frame(decoder_.get(), &next) : nullptr;
}

const vpx_image* Vp9Picture::FetchHidden(const vp9::FrameHeader& header) {
    constexpr uint32_t kBlock = 8;  // the decoder's pictures consist of whole ones
    const uint32_t width = (header.size.width + kBlock - 1) / kBlock * kBlock;
    const uint32_t height = (header.size.height + kBlock - 1) / kBlock * kBlock;
    const vpx_img_fmt_t format = header.bitDepth > 8 ? VPX_IMG_FMT_I42016 : VPX_IMG_FMT_I420;
    if (!hidden_ || hidden_->d_w != width || hidden_->d_h != height || hidden_->fmt != format) {
        hidden_.reset(vpx_img_alloc(nullptr, format, width, height, 1));
        if (!hidden_) throw std::bad_alloc();
        hidden_->bit_depth = header.bitDepth;
    }
    vpx_ref_frame_t reference{VP8_LAST_FRAME, *hidden_};
    const vpx_codec_err_t result = vpx_codec_control(decoder_.get(), VP8_COPY_REFERENCE, &reference);
    return result == VPX_CODEC_OK ? hidden_.get() : nullptr;
}

}  // namespace sim
