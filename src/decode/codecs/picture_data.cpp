#include "decode/codecs/picture_data.h"

#include "decode/decode_caps.h"
#include "decode/decode_config.h"

namespace mmd {

Status PictureData::Create(DecodeBufferRing::Kind kind, uint32_t count, const BitstreamPool::Sizes& sizes) {
    const HeapType heap = environment_.caps.Heaps().bitstream;
    return environment_.config.bitstreamBufferType == DecodeConfig::BufferType::Pool
               ? pool_.Create(kind, count, sizes, heap)
               : ring_.Create(kind, count, {.bytes = sizes.maximum, .heap = heap});
}

void PictureData::Release() {
    present_ = nullptr;
    ring_.Release();
    pool_.Release();
}

Status PictureData::BeginPicture() {
    present_ = nullptr;
    // A ring's next buffer is opened now. A pool can only choose one when `Reserve` tells the size.
    return ring_.IsReady() ? ring_.Open() : Status::Ok;
}

Status PictureData::Reserve(uint64_t bytes) {
    if (bytes > UINT32_MAX) return Status::Failed;
    if (ring_.IsReady()) {  // its buffers all have the largest size
        present_ = &ring_;
        return Status::Ok;
    }
    // The first call for a picture takes a buffer, later ones find a larger one if it has become too small.
    const auto size = static_cast<uint32_t>(bytes);
    const Status status = present_ ? pool_.Reserve(size) : pool_.Acquire(size);
    if (status == Status::Ok) present_ = pool_.Current();
    return status;
}

}  // namespace mmd
