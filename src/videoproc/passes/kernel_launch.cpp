#include "videoproc/passes/kernel_launch.h"

#include <algorithm>

#include "compute/kernel.h"
#include "compute/nd_range.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "services/bytes.h"
#include "services/settings.h"
#include "services/traced.h"

namespace mmd {
namespace {

/// Returns the plane of the surface's frame or field that corresponds to `plane`; null if there is none.
HwSurface* FindPlaneOf(PlaneRole role, const HwSurface& plane) {
    uint32_t index = 0;
    while (index < SurfaceView::kPlanes && plane.owner->GetPlaneResource(index) != &plane) ++index;
    const SurfaceView* const view = plane.owner->Surface().GetPlane(role);
    return view ? view->GetPlaneResource(index) : nullptr;
}

/// Whether samples have 16 bits. An element may hold two pixels of a packed picture, so its size doesn't
/// tell; the surface's format does. Only chroma can also lie in a surface of its own, in pairs of 16 bits.
bool HasSixteenBits(const HwSurface& plane) {
    return plane.format == HwFormat::R16G16 || plane.owner->Surface().GetFormat() == SurfaceFormat::P010;
}

}  // namespace

bool UsesKernels(const GpuDevice& device) {
    return SettingsOf(device).GetValue(Setting::EnableOCLShaders) == 1 ||
           VariantOf(device) >= GpuVariant::Gpu143a;
}

KernelLaunch::KernelLaunch(GpuDevice& device, KernelName kernel)
    : device_(device),
      lock_(device.GraphicsLock()),
      objects_(device.Get<KernelLibrary>()->GetComputeObjects(kernel)),
      hasKernel_(objects_ || device.Get<KernelLibrary>()->Has(kernel)),
      isReady_(objects_) {}

/// Sets the kernel's next argument to an image of this plane, with elements of these channels.
KernelLaunch& KernelLaunch::Image(const HwSurface& plane, compute::ChannelOrder order,
                                  compute::ChannelType type, const TextureSize& size) {
    // The chroma plane of a picture of one pixel is empty, which an image can't be.
    isReady_ = isReady_ && plane.width != 0 && plane.height != 0;
    if (!isReady_) return *this;
    const std::optional<compute::ElementView> view = compute::FindElementView({order, type});
    HwSurface* const bound = FindPlaneOf(bindsFieldsOnly_ ? plane.role : PlaneRole::Frame, plane);
    if (!bound || !view || bound->GetPitchInFormat(view->format) == 0) {
        TraceFailure(TraceCategory::Compute);
        isReady_ = false;
        return *this;
    }
    const HwSurface* const usable = Find(*bound, view->format);
    // An `ImagePlane` needs a plane that isn't const: `FindPlaneOf` gets the same one from its surface.
    compute::ImagePlane image{.plane = usable ? FindPlaneOf(usable->role, *usable) : nullptr,
                              .format = {order, type}};
    image.desc.width = bound->GetWidthInFormat(view->format);
    image.desc.height = size.height != 0 ? size.height : bound->height;
    // `size` counts elements of `plane`, and the image's width those of the kernel's format.
    if (size.width != 0) image.desc.width = image.desc.width * size.width / plane.width;
    NoteFailure(objects_.kernel->SetArgPlaneImage(next_++, image));
    return *this;
}

KernelLaunch& KernelLaunch::Image(const HwSurface& plane, compute::ChannelOrder order,
                                  const TextureSize& size) {
    const SurfaceFormat format = plane.owner->Surface().GetFormat();
    if (format == SurfaceFormat::R16G16B16A16F)
        return Image(plane, order, compute::ChannelType::HalfFloat, size);
    if (format == SurfaceFormat::RGB2101010 || format == SurfaceFormat::RGB2101010_XR_BIAS)
        return Image(plane, order, compute::ChannelType::UnormInt101010, size);
    return Image(plane, order,
                 HasSixteenBits(plane) ? compute::ChannelType::UnormInt16 : compute::ChannelType::UnormInt8,
                 size);
}

KernelLaunch& KernelLaunch::Image(const HwSurface& plane) {
    return Image(plane, compute::FindUsualChannelOrder(plane.format).value_or(compute::ChannelOrder::R));
}

KernelLaunch& KernelLaunch::IntegerImage(const HwSurface& plane, compute::ChannelOrder order,
                                         const TextureSize& size) {
    return Image(
        plane, order,
        HasSixteenBits(plane) ? compute::ChannelType::UnsignedInt16 : compute::ChannelType::UnsignedInt8,
        size);
}

/// For kernels that address the plane's memory themselves, from byte `start` on.
KernelLaunch& KernelLaunch::Buffer(const HwSurface& plane, uint32_t start) {
    const HwSurface* frame = isReady_ ? FindPlaneOf(PlaneRole::Frame, plane) : nullptr;
    if (frame) frame = Find(*frame, HwFormat::None);
    isReady_ = frame != nullptr;
    if (isReady_) NoteFailure(objects_.kernel->SetArgPlaneBuffer(next_++, *frame, start));
    return *this;
}

KernelLaunch& KernelLaunch::Data(std::span<const float> values) {
    if (isReady_) NoteFailure(objects_.kernel->SetArgData(next_++, std::as_bytes(values)));
    return *this;
}

KernelLaunch& KernelLaunch::Local(uint32_t bytes) {
    if (isReady_) NoteFailure(objects_.kernel->SetArg(next_++, bytes, nullptr));  // null: shared memory
    return *this;
}

std::string_view KernelLaunch::Next() const {
    if (!objects_ || next_ >= objects_.kernel->Info().arguments.size()) return {};
    return objects_.kernel->Info().arguments[next_].name;
}

/// Returns the plane as the kernel's next argument can use it: itself, or a linear copy if the kernel can't
/// address elements of `format` in its tiles, which `Enqueue` writes back if needed. Null without memory.
const HwSurface* KernelLaunch::Find(const HwSurface& plane, HwFormat format) {
    constexpr uint32_t kReads = 2;  // an argument's `access` if the kernel only reads the image
    if (!linear_ && LinearPlanes::CanAddress(plane, format)) return &plane;
    if (!linear_) linear_.emplace(device_);
    const auto& arguments = objects_.kernel->Info().arguments;
    const bool isRead = next_ < arguments.size() && arguments[next_].access == kReads;
    const ImageAccess access = isRead ? ImageAccess::Read : ImageAccess::Write;
    return format == HwFormat::None ? linear_->TakeBuffer(plane, access)
                                    : linear_->Take(plane, format, access);
}

void KernelLaunch::SetValue(const void* value, size_t bytes) {
    if (isReady_) NoteFailure(objects_.kernel->SetArg(next_++, bytes, value));
}

/// Makes `Run` fail if an argument couldn't be set.
void KernelLaunch::NoteFailure(compute::CallStatus status) {
    if (status == compute::CallStatus::Success) return;
    TraceFailure(TraceCategory::Motion);
    isReady_ = false;
}

Status KernelLaunch::Run(uint64_t width, uint64_t height, uint32_t group, uint32_t dimensions,
                         const std::source_location& place) {
    if (group == 0) return Enqueue(/*dimensions=*/2, {width, height, 1}, /*group=*/nullptr, {}, place);
    const auto whole = [group](uint64_t items) { return AlignUp(items, group); };
    const Size groups{group, group, 1};
    return Enqueue(dimensions, {whole(width), whole(height), 1}, &groups, {}, place);
}

Status KernelLaunch::Run(const Size& size, const Size& group, const Size& offset,
                         const std::source_location& place) {
    return Enqueue(size[2] == 0 ? 2 : 3, size, &group, offset, place);
}

/// Starts the kernel, and writes copies of planes back. Without a `group`, the runtime chooses the groups.
Status KernelLaunch::Enqueue(uint32_t dimensions, const Size& size, const Size* group, const Size& offset,
                             const std::source_location& place) {
    if (!hasKernel_) return Status::NotSupported;
    if (!isReady_) return Traced(TraceCategory::VideoProcessing, Status::Failed, place);
    const compute::NDRange range{.dimensions = dimensions,
                                 .offset = offset.data(),
                                 .globalSize = size.data(),
                                 .localSize = group ? group->data() : nullptr};
    const compute::CallStatus result = compute::RunAtOnce(*objects_.kernel, range);
    Status status = result == compute::CallStatus::Success ? Status::Ok : Status::Failed;
    if (linear_ && status == Status::Ok) status = linear_->WriteBack();
    return Traced(TraceCategory::VideoProcessing, status, place);
}

/// Computes the kernel's arguments. Positions in the source are those of pixel centres, from 0 to 1.
ConverterPosition::ConverterPosition(const SurfaceRect& target, const SurfaceRect& source, uint32_t width,
                                     uint32_t height) {
    const std::array plane{static_cast<float>(width), static_cast<float>(height)};
    const std::array begin{target.left, target.top}, end{target.right, target.bottom};
    const std::array first{source.left, source.top}, last{source.right, source.bottom};
    for (size_t i = 0; i < 2; ++i) {
        const float pixels = end[i] - begin[i];
        to[i] = static_cast<int32_t>(begin[i]);
        start[i] = (first[i] + 0.5f) / plane[i];
        chroma[i] = (first[i] + 1) / plane[i];
        step[i] = (last[i] - first[i]) / pixels / plane[i];
        size[i] = static_cast<uint64_t>(std::max(pixels, 0.0f));
    }
}

}  // namespace mmd
