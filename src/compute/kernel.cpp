#include "compute/kernel.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "compute/mem_object.h"
#include "compute/sampler.h"
#include "services/bytes.h"
#include "services/trace.h"

namespace mmd {
namespace {

/// An argument that names an object holds its address.
template <typename T>
T* ObjectAt(const void* value) {
    ZupObject* object;
    std::memcpy(&object, value, sizeof(object));
    return ZupResolve<T>(object);
}

template <typename T>
std::span<const std::byte> BytesOf(const T& value) {
    return std::as_bytes(std::span(&value, 1));
}

uint32_t ElementSize(ZupArgType type) {
    switch (type) {
        case ZupArgType::Bool:
        case ZupArgType::Int:
        case ZupArgType::Uint:
        case ZupArgType::Float:
            return 4;
        case ZupArgType::Short:
        case ZupArgType::Ushort:
            return 2;
        case ZupArgType::Long:
        case ZupArgType::Ulong:
        case ZupArgType::Double:
            return 8;
        default:  // of structures the width counts bytes
            return 1;
    }
}

/// The constant buffer in which each dispatch brings the arguments.
constexpr uint32_t kArgumentBlock = 1;

/// What a kernel learns about an image beside its contents.
struct ImageArgument {
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t depth = 1;
    ZupChannelType type{};
    std::array<float, 3> inverseSize{};
    ZupChannelOrder order{};
};
static_assert(sizeof(ImageArgument) == 32);

}  // namespace

std::vector<ZupRef<ZupMemObject>> ZupBindings::ShareObjects() const {
    std::vector<ZupRef<ZupMemObject>> objects;
    for (const Image& image : images) objects.push_back(ZupRef<ZupMemObject>::Share(image.object));
    for (const Buffer& buffer : buffers) objects.push_back(ZupRef<ZupMemObject>::Share(buffer.object));
    return objects;
}

ZupKernel::ZupKernel(ZupProgram& program, std::shared_ptr<const ZupProgramBinary> binary,
                     const ZupKernelInfo& info)
    : ZupObject(&program),
      context_(program.Context()),
      binary_(std::move(binary)),
      info_(info),
      slots_(info.arguments.size()) {
    bindings_.localBytes = info.localBytes;
}

bool ZupKernel::AreArgsSet() const { return std::ranges::all_of(slots_, &Slot::isSet); }

template <typename T>
T& ZupKernel::TakeBinding(uint32_t index, std::vector<T>& bindings) {
    Slot& slot = slots_[index];
    if (!slot.isSet) {
        slot.binding = static_cast<uint32_t>(bindings.size());
        bindings.emplace_back();
        slot.isSet = true;
    }
    return bindings[slot.binding];
}

bool ZupKernel::WriteValue(uint32_t offset, std::span<const std::byte> value) {
    const uint64_t end = uint64_t{offset} + value.size();
    if (end > bindings_.values.size()) return false;
    std::ranges::copy(value, &bindings_.values[offset]);
    bindings_.valueBytes = std::max(bindings_.valueBytes, static_cast<uint32_t>(end));
    return true;
}

ZupStatus ZupKernel::SetArg(uint32_t index, uint64_t size, const void* value) {
    if (index >= slots_.size()) return ZupStatus::InvalidArgIndex;
    const ZupKernelArgInfo& argument = info_.arguments[index];
    slots_[index].size = size;
    if (argument.type == ZupArgType::Image2d) {
        if (!value) return ZupStatus::InvalidArgValue;
        auto* const image = ObjectAt<ZupMemObject>(value);
        if (!image) return ZupStatus::InvalidMemObject;
        if (image->Planes().empty()) return ZupStatus::InvalidArgValue;
        ZupImagePlane plane = image->Planes().front();
        plane.desc = image->desc;
        plane.format = image->format;
        return SetArgPlaneImage(index, image, plane);
    }
    if (argument.isPointer && argument.memory == ZupMemoryKind::Local) return SetLocalMemory(index);
    if (argument.isPointer || argument.type == ZupArgType::Image1dBuffer) return SetMemObject(index, value);
    if (argument.type == ZupArgType::Sampler) return SetSampler(index, value);
    return SetValue(index, size, value);
}

ZupStatus ZupKernel::SetArgPlaneImage(uint32_t index, ZupMemObject* object, const ZupImagePlane& plane) {
    constexpr uint32_t kReads = 2, kWrites = 3;
    if (index >= slots_.size()) return ZupStatus::InvalidArgIndex;
    const ZupKernelArgInfo& argument = info_.arguments[index];
    const std::optional<ZupElementView> view = FindElementView(plane.format);
    const bool isAccessed = argument.access == kReads || argument.access == kWrites;
    if (argument.type != ZupArgType::Image2d || !object || !plane.plane || !view || !isAccessed)
        return ZupStatus::InvalidArgValue;
    if (argument.constantBuffer != kArgumentBlock) TracePoint(TraceCategory::Compute);

    const auto width = static_cast<uint32_t>(plane.desc.width),
               height = static_cast<uint32_t>(plane.desc.height);
    const ImageArgument value{
        .width = width,
        .height = height,
        .type = plane.format.type,
        .inverseSize = {1.0f / static_cast<float>(width), 1.0f / static_cast<float>(height), 1.0f},
        .order = plane.format.order};
    if (!WriteValue(argument.offset, BytesOf(value))) return ZupStatus::OutOfHostMemory;
    TakeBinding(index, bindings_.images) = {
        .object = object,
        .plane = plane.plane,
        .slot = argument.resource,
        .binding = {.format = view->format,
                    .number = view->number,
                    .selects = view->selects,
                    .access = argument.access == kReads ? ImageAccess::Read : ImageAccess::Write,
                    .width = width,
                    .height = height}};
    return ZupStatus::Success;
}

ZupStatus ZupKernel::SetMemObject(uint32_t index, const void* value) {
    if (!value) return ZupStatus::InvalidArgValue;
    auto* const object = ObjectAt<ZupMemObject>(value);
    if (!object) return ZupStatus::InvalidMemObject;
    const ZupKernelArgInfo& argument = info_.arguments[index];
    const HwSurface* const plane = object->Planes().empty() ? nullptr : object->Planes().front().plane;
    // Kernels whose arguments share one slot get addresses in place of slots.
    const uint64_t address = info_.sharesBuffer && plane ? plane->GetGpuAddress() : 0;
    if (!WriteValue(argument.offset, BytesOf(address))) return ZupStatus::OutOfHostMemory;
    ZupBindings::Buffer& buffer = TakeBinding(index, bindings_.buffers);
    const uint64_t elements = argument.alignment != 0 ? DivideUp(object->GetSize(), argument.alignment) : 0;
    buffer = {.object = object,
              .plane = plane,
              .slot = argument.buffer,
              .alignment = argument.alignment,
              .elements = static_cast<uint32_t>(elements),
              .memory = argument.memory};
    return ZupStatus::Success;
}

ZupStatus ZupKernel::SetArgData(uint32_t index, std::span<const std::byte> bytes) {
    if (slots_.size() <= index) return ZupStatus::InvalidArgIndex;
    const ZupKernelArgInfo& argument = info_.arguments[index];
    const bool isConstant =
        argument.memory == ZupMemoryKind::Constants || argument.memory == ZupMemoryKind::TypedConstants;
    if (!argument.isPointer || !isConstant || !std::has_single_bit(argument.alignment))
        return ZupStatus::InvalidArgValue;
    if (!WriteValue(argument.offset, BytesOf(uint64_t{}))) return ZupStatus::OutOfHostMemory;
    ZupBindings::Buffer& buffer = TakeBinding(index, bindings_.buffers);
    buffer.object = nullptr;
    buffer.plane = nullptr;
    buffer.data.assign(bytes.begin(), bytes.end());
    buffer.data.resize(AlignUp(std::max<size_t>(bytes.size(), 1), argument.alignment));
    buffer.slot = argument.buffer;
    buffer.alignment = argument.alignment;
    buffer.elements = static_cast<uint32_t>(buffer.data.size() / argument.alignment);
    buffer.memory = argument.memory;
    return ZupStatus::Success;
}

ZupStatus ZupKernel::SetSampler(uint32_t index, const void* value) {
    if (!value) return ZupStatus::InvalidArgValue;
    const auto* const sampler = ObjectAt<ZupSampler>(value);
    if (!sampler) return ZupStatus::InvalidSampler;
    const ZupSampler::Modes& modes = sampler->GetModes();
    uint32_t addressMode = 2;
    if (modes.addressing == ZupSampler::kClamp) addressMode = 6;
    if (modes.addressing == ZupSampler::kRepeat) addressMode = 0;
    if (modes.addressing == ZupSampler::kMirroredRepeat) addressMode = 1;
    const ZupKernelArgInfo& argument = info_.arguments[index];
    TakeBinding(index, bindings_.samplers) = {
        .slot = argument.resource, .addressMode = addressMode, .filter = modes.filter == ZupSampler::kLinear};
    WriteValue(argument.offset, BytesOf(sampler->GetWord()));
    return ZupStatus::Success;
}

/// Local arguments lie one after the other behind the kernel's own local memory, so that later ones move.
ZupStatus ZupKernel::SetLocalMemory(uint32_t index) {
    slots_[index].isSet = true;
    uint64_t end = info_.localBytes;
    for (uint32_t i = 0; i < slots_.size(); ++i) {
        Slot& slot = slots_[i];
        if (info_.arguments[i].memory != ZupMemoryKind::Local || !slot.isSet) continue;
        WriteValue(info_.arguments[i].offset, BytesOf(static_cast<uint32_t>(end)));
        end += std::min<uint64_t>(slot.size, UINT32_MAX);
    }
    bindings_.localBytes = static_cast<uint32_t>(std::min<uint64_t>(end, UINT32_MAX));
    return ZupStatus::Success;
}

ZupStatus ZupKernel::SetValue(uint32_t index, uint64_t size, const void* value) {
    const ZupKernelArgInfo& argument = info_.arguments[index];
    const uint32_t element = ElementSize(argument.type);
    if (size != uint64_t{argument.width} * element) return ZupStatus::InvalidArgSize;
    if (!value && size != 0) return ZupStatus::InvalidArgValue;
    slots_[index].isSet = true;
    const std::span bytes(static_cast<const std::byte*>(value), size);
    const bool isStructure = argument.type == ZupArgType::Struct || argument.type == ZupArgType::Union;
    if (isStructure || argument.width <= 4 || element > 2)
        return WriteValue(argument.offset, bytes) ? ZupStatus::Success : ZupStatus::OutOfResources;

    // Long vectors of small values lie in groups of four, each with 16 bytes of its own.
    constexpr uint32_t kGroup = 4, kStep = 16;
    const size_t groupBytes = size_t{kGroup} * element, groups = argument.width / kGroup;
    if (groups * kStep > bindings_.values.size()) return ZupStatus::OutOfResources;
    std::vector<std::byte> spread(groups * kStep);
    for (size_t i = 0; i < groups; ++i)
        std::ranges::copy(bytes.subspan(i * groupBytes, groupBytes), &spread[i * kStep]);
    return WriteValue(argument.offset, spread) ? ZupStatus::Success : ZupStatus::OutOfResources;
}

}  // namespace mmd
