#include "encode/first/engine/input_picture.h"

#include <algorithm>
#include <array>
#include <new>
#include <utility>

#include "encode/framework/picture_copy.h"
#include "encode/framework/picture_planes.h"
#include "mmd/h264_encoder_records.h"
#include "services/bytes.h"
#include "services/trace.h"

namespace mmd::first {
namespace {

/// Extracts `count` bits of `word` from bit `from` on, and returns them as bits from `to` on.
constexpr uint32_t MoveBits(uint32_t word, uint32_t from, uint32_t count, uint32_t to) {
    return (word >> from & ((1u << count) - 1)) << to;
}

/// The engine's number for the tile mode of an RGB surface. Most modes have the same number for the GPU.
uint8_t TilingCodeOf(uint32_t tileMode) {
    constexpr uint8_t kOthers[][2] = {
        {6, 3}, {7, 4}, {10, 7}, {14, 12}, {15, 13}};  // the GPU's, the engine's
    for (const auto& [mode, code] : kOthers)
        if (tileMode == mode) return code;
    return static_cast<uint8_t>(tileMode);
}

/// Adds each of `numbers` to its counterpart in `to`, modulo 256, so that offsets can be negative.
void Add(std::span<std::byte> to, std::span<const std::byte> numbers) {
    std::ranges::transform(numbers, to, to.begin(), [](std::byte a, std::byte b) {
        return static_cast<std::byte>(static_cast<uint8_t>(a) + static_cast<uint8_t>(b));
    });
}

/// The lowest bits of the codes in `HwSurface::layoutWordA`, which describe the shape of tiles.
constexpr uint32_t kBanks = 0, kBankWidth = 3, kBankHeight = 6, kAspectRatio = 9, kSplitSize = 12,
                   kPipes = 20, kTileType = 25;

/// Logs codes in the layout word of an RGB surface that are too large for the engine.
void CheckLayoutWord(uint32_t word) {
    struct Code {
        uint32_t first, bits, most;  // lowest bit, number of bits, highest value that the engine knows
    };
    constexpr Code kCodes[] = {{kBankWidth, 3, 3}, {kBankHeight, 3, 3}, {kBanks, 3, 3}, {kAspectRatio, 3, 3},
                               {kTileType, 3, 3},  {kSplitSize, 4, 6},  {kPipes, 5, 11}};
    for (const auto& [first, bits, most] : kCodes)
        if (MoveBits(word, first, bits, 0) > most) TraceFailure(TraceCategory::Encoding);
}

/// The codes that RGB and tiled NV12 surfaces have in the same bits of the engine's word.
constexpr uint32_t PackCommonBits(uint32_t word) {
    return MoveBits(word, kTileType, 2, 8) | MoveBits(word, kPipes, 5, 10) |
           MoveBits(word, kSplitSize, 3, 15);
}

/// Whether the engine can read the picture's format: 8-bit RGB with blue first, or NV12.
bool IsReadable(VideoSurface& surface, PlaneRole role) {
    const SurfaceFormat format = surface.GetFormat();
    const SurfaceView *const frame = surface.GetPlane(PlaneRole::Frame), *const view = surface.GetPlane(role);
    if (!frame || !view || !view->GetPlaneResource(0)) return false;
    return IsPlainRgb(format) || (IsNv12Layout(format) && view->GetPlaneResource(1));
}

}  // namespace

/// Takes the application's surface, or a copy of it.
Status InputPicture::Take(const Source& source, VideoSurface& surface, const Use& use) {
    source_ = &source;
    view_ = use.view;
    surface_ = &surface;
    if (IsWindowRgb(surface.GetFormat())) colors_ = use.colors;
    copies_ = use.isProtected || surface.IsProtected() ? &source.protectedCopies : &source.copies;
    if (surface.GetWidth() < source.width || surface.GetHeight() < source.height) {
        TraceFailure(TraceCategory::Encoding);
        return Status::Failed;
    }
    return use.copies || !IsReadable(surface, view_) ? Detach() : Status::Ok;
}

Status InputPicture::TakeEmpty(const Source& source) {
    source_ = &source;
    copies_ = &source.copies;
    copy_ = copies_->Take();
    return copy_ ? Status::Ok : Status::Failed;
}

Status InputPicture::ChangeColors(const StreamColors& colors) {
    if (!colors_ || colors_ == colors) return Status::Ok;
    colors_ = colors;
    if (!copy_) return Status::Ok;
    copy_ = {};
    return Detach();
}

/// Copies the surface, unless that was done, so that the application can change it.
Status InputPicture::Detach() noexcept try {
    VideoSurface* const from = surface_.Get();
    if (copy_ || !from) return Status::Ok;
    AllocationRef copy = copies_->Take();
    if (!copy) return Status::Failed;
    const Status status = CopyPicture(source_->copies.Device(), *copy.Surface(), *from, source_->width,
                                      source_->height, colors_ ? &*colors_ : nullptr);
    if (status == Status::Ok) copy_ = std::move(copy);
    return status;
} catch (const std::bad_alloc&) {
    return Status::OutOfMemory;
}

/// Adds quantisers, or offsets to them, which are summed up. `kind`: an `EncodeH264Map::Kind`, by
/// which the engine numbers them, too. Others are ignored.
Status InputPicture::AddMap(const Source& source, uint32_t kind, std::span<const std::byte> values) {
    if (values.size() != DivideUp(source.width, 16) * DivideUp(source.height, 16)) return Status::Failed;
    if (kind == EncodeH264Map::kQuantizers) map_.assign(values.begin(), values.end());
    if (kind != EncodeH264Map::kOffsets) return Status::Ok;
    addedMap_.resize(values.size());
    Add(addedMap_, values);
    return Status::Ok;
}

/// Copies the quantisers, one for each macroblock, into a buffer for the engine, after a header.
Status InputPicture::Prepare() {
    if (!Surface()) {  // the application has destroyed it: the engine gets an empty one
        copy_ = copies_->Take();
        if (!copy_) return Status::Failed;
    }
    if ((map_.empty() && addedMap_.empty()) || mapSurface_) return Status::Ok;
    AllocationRef map = source_->maps.Take();
    if (!map || map.Surface()->Lock(VideoSurface::kDiscard) != Status::Ok) return Status::Failed;
    const std::span<std::byte> to(map.Surface()->MainPlane()->cpuAddress, MapBytes());
    std::ranges::fill(to.first(kMapHeader), std::byte{0});
    const EncodeH264Map::Kind kind = map_.empty() ? EncodeH264Map::kOffsets : EncodeH264Map::kQuantizers;
    Put(to, 0, std::array<uint32_t, 2>{kind, MapBytes()});
    constexpr size_t kCount = 36;  // offset of the number of macroblocks
    Put(to, kCount, MapBytes() - kMapHeader);
    const std::span<std::byte> numbers = to.subspan(kMapHeader);
    std::ranges::copy(map_.empty() ? addedMap_ : map_, numbers.begin());
    if (!map_.empty()) Add(numbers, addedMap_);
    map.Surface()->Unlock();
    mapSurface_ = std::move(map);
    return Status::Ok;
}

/// Describes the planes for the engine: pitches, distance of chroma, and tiling.
InputPicture::Layout InputPicture::GetLayout() const {
    VideoSurface& surface = *Surface();
    const SurfaceView* const view = surface.GetPlane(view_);
    const SurfaceView* const frame = surface.GetPlane(PlaneRole::Frame);
    const HwSurface& luma = *view->GetPlaneResource(0);
    const HwSurface& first = *frame->GetPlaneResource(0);
    const uint32_t word = first.layoutWordA;  // the host's parameters of the tiling
    Layout layout{.luma = &luma};
    if (IsRgb(surface.GetFormat())) {
        layout.lumaPitch = luma.GetPitchInFormat(HwFormat::R8G8B8A8);
        // RGB has no chroma, but the engine expects these values.
        layout.chromaPitch = layout.lumaPitch / 2;
        layout.chromaRow = surface.GetHeight();
        const SurfaceFormat format = surface.GetFormat();
        if (IsPlainRgb(format)) {
            layout.tiling = TilingCodeOf(first.GetHostTileMode());
            CheckLayoutWord(word);
            layout.packed = MoveBits(word, kBankWidth, 2, 0) | MoveBits(word, kBankHeight, 2, 2) |
                            MoveBits(word, kAspectRatio, 2, 4) | MoveBits(word, kBanks, 2, 6) |
                            PackCommonBits(word);
        }
        return layout;
    }
    layout.chroma = view->GetPlaneResource(1);
    layout.lumaPitch = layout.chromaPitch = luma.GetPitchInFormat(HwFormat::R8);
    layout.chromaRow = StoredRows(surface);
    if (surface.GetFormat() == SurfaceFormat::NV12Tiled ||
        surface.GetFormat() == SurfaceFormat::NV12Stacked) {
        layout.layoutClass = 2;  // the engine's codes for tiled NV12, with the next
        layout.tiling = 4;
        // Of these codes, the engine gets the upper bits here, and the lower ones for RGB.
        layout.packed = MoveBits(word, kBankWidth + 1, 2, 0) | MoveBits(word, kBankHeight + 1, 2, 2) |
                        MoveBits(word, kAspectRatio + 1, 2, 4) | MoveBits(word, kBanks + 2, 1, 6) |
                        PackCommonBits(word);
    }
    return layout;
}

}  // namespace mmd::first
