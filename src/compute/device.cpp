#include "compute/device.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "compute/event_watch.h"
#include "compute/queue.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"

namespace mmd::compute {
namespace {

constexpr uint32_t kVendorId = 0x7E57;  // not a real vendor's
constexpr std::string_view kVendor = "Vyrcorp, Inc.";
constexpr std::string_view kProfile = "FULL_PROFILE";
constexpr std::string_view kVersion = "OpenCL 1.2 Vyr-Zup";
constexpr std::string_view kPlatformVersion = "OpenCL 1.2 Vyr-Zup(1.6.0)";
constexpr std::string_view kExtensions = "cl_khr_dx9_media_sharing cl_khr_d3d11_sharing cl_vyr_zup";

/// Answers with a text and the zero that ends it. `text` has to be a literal, so that there is one.
CallStatus AnswerText(const InfoQuery& query, std::string_view text) {
    return query.AnswerBytes(std::as_bytes(std::span(text.data(), text.size() + 1)));
}

/// The GPU's generation, which applications can ask for by an extension. `family`: the adapter's number. The
/// generations' numbers are fixed, and don't follow the order of the families.
uint32_t GenerationOf(uint32_t family) {
    switch (family) {
        case 110: return 0x21003;
        case 120: return 0x21006;
        case 125: return 0x21004;
        case 130:
        case 135: return 0x21005;
        case 141:
        case 142: return 0x21007;
        default: return 0x21002;
    }
}

/// The answer to a question about the GPU: OpenCL's number of the question, and the answer's size and value.
struct Number {
    uint32_t parameter;
    uint32_t bytes;
    uint64_t value;
};

constexpr Number kNumbers[] = {
    {0x1000, 8, 4},          // CL_DEVICE_TYPE: a GPU
    {0x1001, 4, kVendorId},  // CL_DEVICE_VENDOR_ID
    {0x1003, 4, 3},          // CL_DEVICE_MAX_WORK_ITEM_DIMENSIONS
    {0x1004, 8, 256},        // CL_DEVICE_MAX_WORK_GROUP_SIZE
    {0x100D, 4, 64},         // CL_DEVICE_ADDRESS_BITS
    {0x100E, 4, 128},        // CL_DEVICE_MAX_READ_IMAGE_ARGS
    {0x100F, 4, 8},          // CL_DEVICE_MAX_WRITE_IMAGE_ARGS
    {0x1011, 8, 4096},       // CL_DEVICE_IMAGE2D_MAX_WIDTH
    {0x1012, 8, 4096},       // CL_DEVICE_IMAGE2D_MAX_HEIGHT
    {0x1013, 8, 2048},       // CL_DEVICE_IMAGE3D_MAX_WIDTH
    {0x1014, 8, 2048},       // CL_DEVICE_IMAGE3D_MAX_HEIGHT
    {0x1015, 8, 2048},       // CL_DEVICE_IMAGE3D_MAX_DEPTH
    {0x1016, 4, 1},          // CL_DEVICE_IMAGE_SUPPORT
    {0x1017, 8, 1024},       // CL_DEVICE_MAX_PARAMETER_SIZE
    {0x1018, 4, 16},         // CL_DEVICE_MAX_SAMPLERS
    {0x101B, 8, 6},          // CL_DEVICE_SINGLE_FP_CONFIG: rounds to nearest; infinity and NaN
    {0x1020, 8, 0x10000},    // CL_DEVICE_MAX_CONSTANT_BUFFER_SIZE
    {0x1021, 4, 8},          // CL_DEVICE_MAX_CONSTANT_ARGS
    {0x1023, 8, 32768},      // CL_DEVICE_LOCAL_MEM_SIZE
    {0x1026, 4, 1},          // CL_DEVICE_ENDIAN_LITTLE
    {0x1031, 8, kPlatform},  // CL_DEVICE_PLATFORM
    {0x1035, 4, 0},          // CL_DEVICE_HOST_UNIFIED_MEMORY
    {0x1040, 8, 0x1000000},  // CL_DEVICE_IMAGE_MAX_BUFFER_SIZE
};

/// The same for questions that are answered with a text.
struct Text {
    uint32_t parameter;
    std::string_view text;
};

constexpr Text kTexts[] = {
    {0x102C, kVendor},        // CL_DEVICE_VENDOR
    {0x102E, kProfile},       // CL_DEVICE_PROFILE
    {0x102F, kVersion},       // CL_DEVICE_VERSION
    {0x1030, kExtensions},    // CL_DEVICE_EXTENSIONS
    {0x103D, "OpenCL C 1.2"}  // CL_DEVICE_OPENCL_C_VERSION
};

constexpr Text kPlatformTexts[] = {
    {0x900, kProfile},          // CL_PLATFORM_PROFILE
    {0x901, kPlatformVersion},  // CL_PLATFORM_VERSION
    {0x902, "Vyr Quorvel"},     // CL_PLATFORM_NAME
    {0x903, kVendor},           // CL_PLATFORM_VENDOR
    {0x904, kExtensions}        // CL_PLATFORM_EXTENSIONS
};

}  // namespace

/// Answers a question about the GPU: from what the adapter knows, or from the tables above.
CallStatus Device::GetInfo(const InfoQuery& query) const {
    constexpr uint32_t kComputeUnits = 0x1002, kWorkItemSizes = 0x1005, kLargestAllocation = 0x1010,
                       kMemorySize = 0x101F, kGeneration = 0x21001;
    const AdapterInfo& info = InfoOf(hostDevice_);
    switch (query.parameter) {
        case kComputeUnits: return query.Answer(info.Hardware().activeUnitCount);
        case kWorkItemSizes: return query.Answer(std::array<uint64_t, 3>{256, 256, 256});
        case kLargestAllocation: return query.Answer(uint64_t{info.Hardware().memorySize} / 4);
        case kMemorySize: return query.Answer(uint64_t{info.Hardware().memorySize});
        case kGeneration: return query.Answer(GenerationOf(info.GetFamilyId()));
        default: break;
    }
    if (const auto text = std::ranges::find(kTexts, query.parameter, &Text::parameter);
        text != std::end(kTexts))
        return AnswerText(query, text->text);
    const auto number = std::ranges::find(kNumbers, query.parameter, &Number::parameter);
    if (number == std::end(kNumbers)) return CallStatus::InvalidValue;
    return query.AnswerBytes(std::as_bytes(std::span(&number->value, 1)).first(number->bytes));
}

CallStatus GetPlatformInfo(uint64_t platform, const InfoQuery& query) {
    if (platform != kPlatform) return CallStatus::InvalidPlatform;
    const auto text = std::ranges::find(kPlatformTexts, query.parameter, &Text::parameter);
    return text == std::end(kPlatformTexts) ? CallStatus::InvalidValue : AnswerText(query, text->text);
}

CallStatus GetPlatformIds(uint32_t entries, uint64_t* platforms, uint32_t* count) {
    const bool wantsNothing = !platforms && !count;
    if (wantsNothing || (entries == 0 && platforms)) return CallStatus::InvalidValue;
    if (count) *count = 1;
    if (platforms) *platforms = kPlatform;
    return CallStatus::Success;
}

HostGpu::HostGpu(GpuDevice& device)
    : watch_(device.Get<EventWatch>()), gpu_(Ref<Device>::Adopt(new Device(device))) {}

/// Goes through all objects that were made from the GPU. Drops the commands that queues still hold, and
/// releases each use of an object that an application still has: `TakeFromApplication` succeeds once each.
HostGpu::~HostGpu() {
    watch_.End();
    for (Ref<Object> object; (object = Object::NextOf(*gpu_, object.Get()));) {
        if (auto* const queue = dynamic_cast<CommandQueue*>(object.Get())) queue->Drop();
        while (object->TakeFromApplication()) object->Release();
    }
}

}  // namespace mmd::compute
