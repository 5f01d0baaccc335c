#include "videoproc/features/blit_record.h"

#include <algorithm>
#include <array>
#include <bit>

#include "gpu/picture_flags.h"

namespace mmd {
namespace {

using Bytes = std::array<std::byte, sizeof(BlitRecord)>;

}  // namespace

BlitRecord ReadBlitRecord(VideoSurface& surface) {
    const auto blob = surface.Blobs().Blob(kPictureBlob);
    Bytes bytes{};
    std::ranges::copy(blob.first(std::min(blob.size(), bytes.size())), bytes.begin());
    return std::bit_cast<BlitRecord>(bytes);
}

bool IsOfDecoder(VideoSurface& picture) {
    const PictureFlags flags(picture);
    return flags.isDecoded && !flags.isBypassed && !ComesFromBlit(picture);
}

void CopyBlitRecord(VideoSurface& target, VideoSurface& source) {
    target.Blobs().SetBlob(kPictureBlob, std::bit_cast<Bytes>(ReadBlitRecord(source)));
}

/// Records in the target's private data that a blit has written it, so that features don't improve it again.
void RecordBlit(VideoSurface& target, const BlitParams& params) {
    constexpr uint32_t kMost = 10;  // features only ask whether it is 0
    BlitRecord record = ReadBlitRecord(target);
    record.isDecoded = 1;  // as for the decoder's pictures, from which `blits` tells this one
    record.blits = std::min(record.blits + 1, kMost);
    record.range = static_cast<uint32_t>(params.format.range);
    record.hadFields = params.wantedDeinterlacer != DeintMode::None && !params.pictures.empty() &&
                       params.Current().format.IsInterlaced();
    target.Blobs().SetBlob(kPictureBlob, std::bit_cast<Bytes>(record));
}

}  // namespace mmd
