#include "decode/internal_targets.h"

#include <algorithm>

#include "decode/decode_caps.h"
#include "decode/decode_config.h"
#include "module/device_services.h"
#include "services/bytes.h"

namespace mmd {
namespace {

constexpr uint8_t kIndexBits = 0x7F;  // a picture's byte has one more bit, a flag that doesn't matter here

const HwSurface& PlaneOf(VideoSurface& surface, size_t plane) {
    return *surface.GetPlane(PlaneRole::Frame)->GetPlaneResource(plane);
}

uint32_t LowWord(uint64_t address) { return static_cast<uint32_t>(address); }
uint32_t HighWord(uint64_t address) { return static_cast<uint32_t>(address >> 32); }

}  // namespace

const InternalTargets::Target* InternalTargets::FindReference(uint8_t index) const {
    const auto found = std::ranges::find(references_, index, &Target::index);
    return found == references_.end() ? nullptr : &*found;
}

Status InternalTargets::Prepare(const Picture& picture, uint32_t width, uint32_t height, bool isProtected) {
    picture_ = picture;
    isProtected_ = isProtected;
    width_ = width;
    // The last picture may be a reference. Add it, unless it was a second field: its frame is in the list.
    if (current_.surface && !FindReference(current_.index)) {
        references_.insert(references_.begin(), std::move(current_));
    }
    current_ = {};
    current_.index = picture_.index & kIndexBits;
    // Surfaces have elements of one byte, but the engine stores ten-bit samples in 1.5 bytes each.
    const uint32_t rowBytes = picture_.isHighBitDepth ? width * 3 / 2 : width;
    for (Target& target : references_) {
        const bool isListed = std::ranges::any_of(
            picture_.references, [&](uint8_t index) { return (index & kIndexBits) == target.index; });
        // The engine's record has one size for all surfaces, so those of another size can't be used.
        target.isReferenced = isListed && CanHold(target, rowBytes, height);
    }
    // Find a surface for the picture. It may be that of a picture that isn't referenced any more.
    constexpr uint64_t kSizeStep = 256;
    const uint64_t lumaBytes = uint64_t{rowBytes} * height;
    const uint64_t bytes = AlignUp(lumaBytes * 3 / 2, kSizeStep);  // chroma takes half as much as luma
    const Status status = FindSurface(rowBytes, height, bytes, current_.surface);
    if (status != Status::Ok) return status;
    std::erase_if(references_, [](const Target& target) { return !target.isReferenced; });
    return Status::Ok;
}

/// Whether a target's surface has exactly this size, and the protection of the present picture.
bool InternalTargets::CanHold(const Target& target, uint32_t width, uint32_t height) const {
    return target.surface && target.surface->GetWidth() == width && target.surface->GetHeight() == height &&
           target.surface->IsProtected() == isProtected_;
}

/// Finds a surface for the present picture. That is the surface of the frame's first field, if the picture is
/// the second one, or else one whose picture isn't a reference any more, or else a new one of `bytes`.
Status InternalTargets::FindSurface(uint32_t width, uint32_t height, uint64_t bytes, SharedSurface& surface) {
    const auto fits = [&](const Target& target) { return CanHold(target, width, height); };
    const auto sameFrame = std::ranges::find_if(references_, [&](const Target& target) {
        return target.isReferenced && target.index == current_.index;
    });
    if (sameFrame != references_.end()) {
        surface = sameFrame->surface;
        return Status::Ok;
    }
    const auto unused = std::ranges::find_if(
        references_, [&](const Target& target) { return !target.isReferenced && fits(target); });
    if (unused != references_.end()) {
        surface = std::move(unused->surface);  // `Prepare` then erases the entry
        return Status::Ok;
    }
    return MakeSurface(width, height, bytes, surface);
}

Status InternalTargets::MakeSurface(uint32_t width, uint32_t height, uint64_t bytes,
                                    SharedSurface& surface) const {
    // Only the host knows what the flag and the alignment do, and why it needs `bytes` (`hostWord`), too.
    constexpr uint32_t kHostFlag = 0x400, kAlignment = 4;
    OwnedSurface created;
    const Status status =
        CreateSurface(environment_.device, created, width, height, SurfaceFormat::NV12,
                      {.heapType = PictureHeap(InfoOf(environment_.device),
                                               environment_.caps.Heaps().references, isProtected_),
                       .flags = SurfaceRequest::kUseHeapType | kHostFlag |
                                (isProtected_ ? uint32_t{SurfaceRequest::kProtected} : 0),
                       .layoutOrAlignment = kAlignment,
                       .hostWord = static_cast<uint32_t>(bytes)});
    if (status == Status::Ok) surface = std::move(created);
    return status;
}

InternalTargets::Record InternalTargets::Describe() const {
    Record record;
    if (!current_.surface) return record;
    const HwSurface& luma = PlaneOf(*current_.surface, 0);
    const HwSurface& chroma = PlaneOf(*current_.surface, 1);
    record.lumaPitch = luma.pitch;
    record.lumaHeight = luma.height;
    record.lumaBytes = luma.GetSizeBytes();
    record.chromaPitch = chroma.pitch;
    record.chromaHeight = chroma.height;
    record.chromaBytes = chroma.GetSizeBytes();
    if (picture_.isHighBitDepth) {
        // The engine expects pitches in samples, each of which takes 1.5 bytes of the surface's rows. Rows of
        // chroma take as many bytes as rows of luma: they have half as many samples, but of Cb and of Cr.
        record.lumaPitch = width_;
        record.lumaBytes = luma.height * (width_ * 3 / 2);
        record.chromaPitch = width_ / 2;
        record.chromaBytes = chroma.height * (width_ * 3 / 2);
    }
    record.currentLow = LowWord(luma.GetGpuAddress());
    record.currentHigh = HighWord(luma.GetGpuAddress());
    DescribeReferences(record);
    return record;
}

/// Writes the addresses of the present picture's references into the record.
void InternalTargets::DescribeReferences(Record& record) const {
    // The engine may read references that are missing, too, so give them the address of one that exists.
    const Target* substitute = nullptr;
    for (const uint8_t index : picture_.references) {
        if (!substitute) substitute = FindReference(index & kIndexBits);
    }
    for (size_t i = 0; i < picture_.references.size(); ++i) {
        const uint8_t index = picture_.references[i] & kIndexBits;
        if (index == kNoPicture) continue;
        const Target* target = FindReference(index);
        if (!target) target = substitute;
        if (!target || !target->surface) continue;
        const uint64_t address = PlaneOf(*target->surface, 0).GetGpuAddress();
        record.referenceLow[i] = LowWord(address);
        record.referenceHigh[i] = HighWord(address);
        ++record.referenceCount;
    }
}

void InternalTargets::List(std::span<VideoSurface*> surfaces) const {
    std::ranges::fill(surfaces, nullptr);
    if (surfaces.empty()) return;
    surfaces[0] = current_.surface.get();
    for (size_t i = 0; i < references_.size() && i + 1 < surfaces.size(); ++i) {
        surfaces[i + 1] = references_[i].surface.get();
    }
}

void InternalTargets::Release() {
    current_ = {};
    references_.clear();
}

}  // namespace mmd
