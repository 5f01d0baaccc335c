#include "compute/kernel.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "compute/sampler.h"
#include "services/bytes.h"
#include "services/trace.h"

// Sets the arguments of kernels. Their values go into an argument block, which the kernel reads as constants.
// Images, buffers and samplers are bound to slots, which the kernel's container names.

namespace mmd::compute {
namespace {

/// The object behind an argument. `value` points to its handle. Null if it isn't one of this type.
template <typename T>
T* ObjectAt(const void* value) {
    Object* object;
    std::memcpy(&object, value, sizeof(object));
    return Resolve<T>(object);
}

template <typename T>
std::span<const std::byte> BytesOf(const T& value) {
    return std::as_bytes(std::span(&value, 1));
}

uint32_t ElementSize(ArgType type) {
    switch (type) {
        case ArgType::Bool:
        case ArgType::Int:
        case ArgType::Uint:
        case ArgType::Float: return 4;
        case ArgType::Short:
        case ArgType::Ushort: return 2;
        case ArgType::Long:
        case ArgType::Ulong:
        case ArgType::Double: return 8;
        default:  // 8-bit types, and structures, of which `KernelArgInfo::width` counts the bytes
            return 1;
    }
}

// The kind of an argument. A container may describe one that fits several: image, local memory, buffer.

bool IsImage(const KernelArgInfo& argument) { return argument.type == ArgType::Image2d; }
bool IsLocal(const KernelArgInfo& argument) {
    return !IsImage(argument) && argument.isPointer && argument.memory == MemoryKind::Local;
}
bool IsBuffer(const KernelArgInfo& argument) {
    return !IsImage(argument) && !IsLocal(argument) &&
           (argument.isPointer || argument.type == ArgType::Image1dBuffer);
}

constexpr uint32_t kArgumentBlock = 1;  ///< The slot of the constants with the arguments of a dispatch.

/// What the argument block tells a kernel about an image.
struct ImageArgument {
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t depth = 1;
    ChannelType type{};
    std::array<float, 3> inverseSize{};
    ChannelOrder order{};
};
static_assert(sizeof(ImageArgument) == 32);

ImageArgument DescribeImage(const ImagePlane& plane) {
    const auto width = static_cast<uint32_t>(plane.desc.width),
               height = static_cast<uint32_t>(plane.desc.height);
    return {.width = width,
            .height = height,
            .type = plane.format.type,
            .inverseSize = {1.0f / static_cast<float>(width), 1.0f / static_cast<float>(height), 1.0f},
            .order = plane.format.order};
}

}  // namespace

std::vector<Ref<MemObject>> Bindings::ShareObjects() const {
    std::vector<Ref<MemObject>> objects;
    for (const Image& image : images) objects.push_back(Ref<MemObject>::Share(image.object));
    for (const Buffer& buffer : buffers) objects.push_back(Ref<MemObject>::Share(buffer.object));
    return objects;
}

/// Reserves room for all bindings, so that setting arguments needs no more memory.
Kernel::Kernel(Program& program, std::shared_ptr<const ProgramBinary> binary, const KernelInfo& info)
    : Object(&program),
      context_(program.GetContext()),
      binary_(std::move(binary)),
      info_(info),
      slots_(info.arguments.size()),
      objects_(info.arguments.size()) {
    const auto count = [&](auto isOfKind) {
        return static_cast<size_t>(std::ranges::count_if(info.arguments, isOfKind));
    };
    bindings_.images.reserve(count(IsImage));
    bindings_.buffers.reserve(count(IsBuffer));
    bindings_.samplers.reserve(info.samplers.size());
    bindings_.localBytes = info.localBytes;
}

void Kernel::RetainArgument(uint32_t index) {
    if (index >= slots_.size() || !slots_[index].isSet) return;
    const KernelArgInfo& argument = info_.arguments[index];
    const uint32_t binding = slots_[index].binding;
    MemObject* object = nullptr;
    if (IsImage(argument)) object = bindings_.images[binding].object;
    if (IsBuffer(argument)) object = bindings_.buffers[binding].object;
    objects_[index] = Ref<MemObject>::Share(object);
}

bool Kernel::AreArgsSet() const { return std::ranges::all_of(slots_, &Slot::isSet); }

/// The binding of an argument, which gets one when it is first set.
template <typename T>
T& Kernel::TakeBinding(uint32_t index, std::vector<T>& bindings) {
    Slot& slot = slots_[index];
    if (!slot.isSet) {
        slot.binding = static_cast<uint32_t>(bindings.size());
        bindings.emplace_back();
        slot.isSet = true;
    }
    return bindings[slot.binding];
}

/// Writes a value to the argument block. Returns false if it would reach past its end.
bool Kernel::WriteValue(uint32_t offset, std::span<const std::byte> value) {
    const uint64_t end = uint64_t{offset} + value.size();
    if (end > bindings_.values.size()) return false;
    std::ranges::copy(value, &bindings_.values[offset]);
    bindings_.valueBytes = std::max(bindings_.valueBytes, static_cast<uint32_t>(end));
    return true;
}

CallStatus Kernel::SetArg(uint32_t index, uint64_t size, const void* value) {
    if (index >= slots_.size()) return CallStatus::InvalidArgIndex;
    const KernelArgInfo& argument = info_.arguments[index];
    slots_[index].size = size;
    if (IsImage(argument)) return SetImage(index, value);
    if (IsLocal(argument)) return SetLocalMemory(index);  // only its size counts
    if (IsBuffer(argument)) return SetMemObject(index, value);
    if (argument.type == ArgType::Sampler) return SetSampler(index, value);
    return SetValue(index, size, value);
}

/// Binds the first plane of an image, with the size and format of the whole image: the application knows
/// these, not those of the plane.
CallStatus Kernel::SetImage(uint32_t index, const void* value) {
    if (!value) return CallStatus::InvalidArgValue;
    auto* const image = ObjectAt<MemObject>(value);
    if (!image) return CallStatus::InvalidMemObject;
    if (&image->GetContext() != &context_) return CallStatus::InvalidContext;
    if (image->Planes().empty()) return CallStatus::InvalidArgValue;
    ImagePlane plane = image->Planes().front();
    plane.desc = image->desc;
    plane.format = image->format;
    return SetArgPlaneImage(index, image, plane);
}

CallStatus Kernel::SetArgPlaneImage(uint32_t index, MemObject* object, const ImagePlane& plane) {
    if (index >= slots_.size()) return CallStatus::InvalidArgIndex;
    const KernelArgInfo& argument = info_.arguments[index];
    const std::optional<ElementView> view = FindElementView(plane.format);
    const bool isRead = argument.access == KernelArgInfo::kReads;
    const bool isAccessed = isRead || argument.access == KernelArgInfo::kWrites;
    if (!IsImage(argument) || !plane.plane || !view || !isAccessed) return CallStatus::InvalidArgValue;
    // The value goes to the argument block, but this kernel would look for it in other constants.
    if (argument.constantBuffer != kArgumentBlock) TraceFailure(TraceCategory::Compute);

    const ImageArgument value = DescribeImage(plane);
    if (!WriteValue(argument.offset, BytesOf(value))) return CallStatus::OutOfHostMemory;
    const ImageBinding binding{.format = view->format,
                               .number = view->number,
                               .selects = view->selects,
                               .access = isRead ? ImageAccess::Read : ImageAccess::Write,
                               .width = value.width,
                               .height = value.height};
    Bindings::Image& image = TakeBinding(index, bindings_.images);
    image = {.object = object, .plane = plane.plane, .slot = argument.resource, .binding = binding};
    return CallStatus::Success;
}

/// Binds the memory of an object to which a pointer points.
CallStatus Kernel::SetMemObject(uint32_t index, const void* value) {
    if (!value) return CallStatus::InvalidArgValue;
    auto* const object = ObjectAt<MemObject>(value);
    const SurfaceUse use = object ? object->Use() : SurfaceUse();
    if (!use) return CallStatus::InvalidMemObject;
    if (&object->GetContext() != &context_) return CallStatus::InvalidContext;
    const HwSurface* const plane = object->Planes().empty() ? nullptr : object->Planes().front().plane;
    return SetBuffer(index, object, plane, object->GetSize());
}

CallStatus Kernel::SetArgPlaneBuffer(uint32_t index, const HwSurface& plane, uint32_t start) {
    if (index >= slots_.size()) return CallStatus::InvalidArgIndex;
    const KernelArgInfo& argument = info_.arguments[index];
    if (!argument.isPointer || !IsBuffer(argument)) return CallStatus::InvalidArgValue;
    const uint64_t bytes = CountPlaneBytes(plane);
    if (start >= bytes) return CallStatus::InvalidArgValue;
    return SetBuffer(index, nullptr, &plane, bytes - start, start);
}

/// Binds memory to which a pointer points. `bytes`: from `start` to its end.
CallStatus Kernel::SetBuffer(uint32_t index, MemObject* object, const HwSurface* plane, uint64_t bytes,
                             uint32_t start) {
    const KernelArgInfo& argument = info_.arguments[index];
    // If some pointers share a slot, all slots cover all memory, and the kernel gets an address. Else it gets
    // the offset 0.
    const uint64_t address = info_.hasSharedSlot && plane ? plane->GetGpuAddress() + start : 0;
    if (!WriteValue(argument.offset, BytesOf(address))) return CallStatus::OutOfHostMemory;
    Bindings::Buffer& buffer = TakeBinding(index, bindings_.buffers);
    const uint64_t elements = argument.elementBytes != 0 ? DivideUp(bytes, argument.elementBytes) : 0;
    buffer = {.object = object,
              .plane = plane,
              .slot = argument.bufferSlot,
              .elementBytes = argument.elementBytes,
              .elements = static_cast<uint32_t>(elements),
              .start = start,
              .memory = argument.memory};
    return CallStatus::Success;
}

/// Binds a copy of `bytes`, padded to whole elements.
CallStatus Kernel::SetArgData(uint32_t index, std::span<const std::byte> bytes) {
    if (slots_.size() <= index) return CallStatus::InvalidArgIndex;
    const KernelArgInfo& argument = info_.arguments[index];
    // If some pointers share a slot, all are addresses. The copy has none before the dispatch, which stores
    // it with the constants. Elements are aligned to their size, so that is a power of 2.
    const bool needsAddress = argument.memory == MemoryKind::Global && info_.hasSharedSlot;
    if (!argument.isPointer || !IsBuffer(argument) || needsAddress ||
        !std::has_single_bit(argument.elementBytes))
        return CallStatus::InvalidArgValue;
    if (!WriteValue(argument.offset, BytesOf(uint64_t{}))) return CallStatus::OutOfHostMemory;
    Bindings::Buffer& buffer = TakeBinding(index, bindings_.buffers);
    buffer.object = nullptr;
    buffer.plane = nullptr;
    buffer.data.assign(bytes.begin(), bytes.end());
    buffer.data.resize(AlignUp(std::max<size_t>(bytes.size(), 1), argument.elementBytes));
    buffer.slot = argument.bufferSlot;
    buffer.elementBytes = argument.elementBytes;
    buffer.elements = static_cast<uint32_t>(buffer.data.size() / argument.elementBytes);
    buffer.memory = argument.memory;
    return CallStatus::Success;
}

/// Binds a sampler, with the GPU's codes for its modes. Its value among the arguments may be missing, as the
/// GPU samples without it.
CallStatus Kernel::SetSampler(uint32_t index, const void* value) {
    if (!value) return CallStatus::InvalidArgValue;
    const auto* const sampler = ObjectAt<Sampler>(value);
    if (!sampler) return CallStatus::InvalidSampler;
    if (&sampler->GetContext() != &context_) return CallStatus::InvalidContext;
    const Sampler::Modes& modes = sampler->GetModes();
    uint32_t addressMode = Bindings::Sampler::kClampToEdge;
    if (modes.addressing == Sampler::kClamp) addressMode = Bindings::Sampler::kClamp;
    if (modes.addressing == Sampler::kRepeat) addressMode = Bindings::Sampler::kRepeat;
    if (modes.addressing == Sampler::kMirroredRepeat) addressMode = Bindings::Sampler::kMirroredRepeat;
    const KernelArgInfo& argument = info_.arguments[index];
    const bool isLinear = modes.filter == Sampler::kLinear;
    Bindings::Sampler& binding = TakeBinding(index, bindings_.samplers);
    binding = {.slot = argument.resource, .addressMode = addressMode, .filter = isLinear};
    WriteValue(argument.offset, BytesOf(sampler->GetArgumentValue()));
    return CallStatus::Success;
}

/// Sets the size of local memory. Local arguments lie one after the other, so those after this one move.
CallStatus Kernel::SetLocalMemory(uint32_t index) {
    slots_[index].isSet = true;
    uint64_t end = info_.localBytes;
    for (uint32_t i = 0; i < slots_.size(); ++i) {
        Slot& slot = slots_[i];
        if (!IsLocal(info_.arguments[i]) || !slot.isSet) continue;
        WriteValue(info_.arguments[i].offset, BytesOf(static_cast<uint32_t>(end)));
        end += std::min<uint64_t>(slot.size, UINT32_MAX);
    }
    bindings_.localBytes = static_cast<uint32_t>(std::min<uint64_t>(end, UINT32_MAX));
    return CallStatus::Success;
}

CallStatus Kernel::SetValue(uint32_t index, uint64_t size, const void* value) {
    const KernelArgInfo& argument = info_.arguments[index];
    const uint32_t element = ElementSize(argument.type);
    if (size != uint64_t{argument.width} * element) return CallStatus::InvalidArgSize;
    if (!value && size != 0) return CallStatus::InvalidArgValue;
    slots_[index].isSet = true;
    const std::span bytes(static_cast<const std::byte*>(value), size);
    const bool isStructure = argument.type == ArgType::Struct || argument.type == ArgType::Union;
    if (isStructure || argument.width <= 4 || element > 2)
        return WriteValue(argument.offset, bytes) ? CallStatus::Success : CallStatus::OutOfResources;

    // Long vectors of 8- or 16-bit values lie in groups of four, each with 16 bytes.
    constexpr uint32_t kGroup = 4, kStep = 16;
    const size_t groupBytes = size_t{kGroup} * element, groups = argument.width / kGroup;
    if (groups * kStep > bindings_.values.size()) return CallStatus::OutOfResources;
    std::array<std::byte, sizeof(bindings_.values)> spread{};
    for (size_t i = 0; i < groups; ++i)
        std::ranges::copy(bytes.subspan(i * groupBytes, groupBytes), &spread[i * kStep]);
    return WriteValue(argument.offset, std::span(spread).first(groups * kStep)) ? CallStatus::Success
                                                                                : CallStatus::OutOfResources;
}

}  // namespace mmd::compute
