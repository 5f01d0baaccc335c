#include "encode/first/displays/driver_buffer.h"

#include "gpu/blit_module.h"
#include "gpu/surface_lock.h"
#include "module/device_base.h"
#include "services/bytes.h"
#include "services/escape_block.h"

namespace mmd::first {
namespace {

/// Sends a request to the kernel-mode driver, which writes `answer`. False if it refuses. `kSize`: bytes that
/// the driver expects for this type of request.
template <size_t kSize, typename Answer>
bool Send(GpuDevice& device, const DriverRequest<kSize>& request, Answer& answer) {
    return device.Escape(encode_buffer::kEscape, request.Bytes(), WritableBytes(answer), {.word = 0}) == 0;
}

}  // namespace

DriverBuffer::~DriverBuffer() {
    uint32_t unread = 0;
    if (isShared_) Send(device_, DriverRequest<36>(encode_buffer::kEnd), unread);
}

/// Creates as much memory as the driver asks for, fills it with 0, and passes it on. False if that fails.
bool DriverBuffer::Share(uint32_t surfaceFlags) {
    EncodeBufferAnswer wanted;
    if (!Send(device_, DriverRequest<20>(encode_buffer::kAskForSize), wanted) || wanted.bytes == 0)
        return false;
    constexpr uint32_t kRow = 1024;
    const Status status =
        CreateSurface(device_, buffer_, kRow, static_cast<uint32_t>(DivideUp(wanted.bytes, kRow)),
                      SurfaceFormat::X8, {.heapType = HeapType::GpuOnly, .flags = surfaceFlags});
    if (status != Status::Ok || FillSurface(*buffer_, 0) != Status::Ok) return false;
    // The driver may use the memory at once, so the GPU must have written the zeros.
    if (AwaitGraphics(device_) != Status::Ok) return false;
    const auto allocation = static_cast<uint32_t>(buffer_->MainPlane()->allocation);
    uint32_t unread = 0;
    isShared_ = Send(device_, DriverRequest<56>(encode_buffer::kShare, {0, allocation}), unread);
    return isShared_;
}

}  // namespace mmd::first
