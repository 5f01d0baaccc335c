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

constexpr uint32_t kVendorId = 0x7E57;  // of nobody
constexpr std::string_view kVendor = "Vyrcorp, Inc.";
constexpr std::string_view kProfile = "FULL_PROFILE";
constexpr std::string_view kVersion = "OpenCL 1.2 Vyr-Zup";
constexpr std::string_view kPlatformVersion = "OpenCL 1.2 Vyr-Zup(1.6.0)";
constexpr std::string_view kExtensions = "cl_khr_dx9_media_sharing cl_khr_d3d11_sharing cl_vyr_zup";

/// With the zero that ends it; `text` is a literal.
CallStatus AnswerText(const InfoQuery& query, std::string_view text) {
    return query.AnswerBytes(std::as_bytes(std::span(text.data(), text.size() + 1)));
}

/// The generation of the GPU's programs, as applications know it.
uint32_t GenerationOf(uint32_t family) {
    switch (family) {
        case 110:
            return 0x21003;
        case 120:
            return 0x21006;
        case 125:
            return 0x21004;
        case 130:
        case 135:
            return 0x21005;
        case 141:
        case 142:
            return 0x21007;
        default:
            return 0x21002;
    }
}

struct Number {
    uint32_t parameter;
    uint32_t bytes;
    uint64_t value;
};

constexpr Number kNumbers[] = {
    {0x1000, 8, 4},                                             // type: a GPU
    {0x1001, 4, kVendorId}, {0x1003, 4, 3},                     // dimensions of a range
    {0x1004, 8, 256},                                           // threads in a group
    {0x100D, 4, 64},                                            // bits of an address
    {0x100E, 4, 128},                                           // images that a kernel reads
    {0x100F, 4, 8},                                             // and writes
    {0x1011, 8, 4096},                                          // two-dimensional images: width, height
    {0x1012, 8, 4096},      {0x1013, 8, 2048},                  // the same of volumes, and depth
    {0x1014, 8, 2048},      {0x1015, 8, 2048}, {0x1016, 4, 1},  // there are images
    {0x1017, 8, 1024},                                          // bytes of arguments
    {0x1018, 4, 16},                                            // samplers
    {0x101B, 8, 6},                          // floats round to the nearest and know infinity
    {0x1020, 8, 0x10000},                    // bytes of constants
    {0x1021, 4, 8},                          // arguments that are constants
    {0x1023, 8, 32768},                      // bytes of local memory
    {0x1026, 4, 1},                          // little-endian
    {0x1031, 8, kPlatform}, {0x1035, 4, 0},  // memory of its own
    {0x1040, 8, 0x1000000},                  // elements of an image over a buffer
};

struct Text {
    uint32_t parameter;
    std::string_view text;
};

constexpr Text kTexts[] = {{0x102C, kVendor},
                           {0x102E, kProfile},
                           {0x102F, kVersion},
                           {0x1030, kExtensions},
                           {0x103D, "OpenCL C 1.2"}};

constexpr Text kPlatformTexts[] = {{0x900, kProfile},
                                   {0x901, kPlatformVersion},
                                   {0x902, "Vyr Quorvel"},
                                   {0x903, kVendor},
                                   {0x904, kExtensions}};

}  // namespace

CallStatus Device::GetInfo(const InfoQuery& query) const {
    enum : uint32_t {
        kComputeUnits = 0x1002,
        kWorkItemSizes = 0x1005,
        kLargestAllocation = 0x1010,
        kMemorySize = 0x101F,
        kGeneration = 0x21001
    };
    const AdapterInfo& info = InfoOf(hostDevice_);
    switch (query.parameter) {
        case kComputeUnits:
            return query.Answer(info.Hardware().activeUnitCount);
        case kWorkItemSizes:
            return query.Answer(std::array<uint64_t, 3>{256, 256, 256});
        case kLargestAllocation:
            return query.Answer(uint64_t{info.Hardware().memorySize} / 4);
        case kMemorySize:
            return query.Answer(uint64_t{info.Hardware().memorySize});
        case kGeneration:
            return query.Answer(GenerationOf(info.GetFamilyId()));
        default:
            break;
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

HostGpu::~HostGpu() {
    watch_.End();
    for (Ref<Object> object; (object = Object::NextOf(*gpu_, object.Get()));) {
        if (auto* const queue = dynamic_cast<CommandQueue*>(object.Get())) queue->Drop();
        while (object->TakeBack()) object->Release();
    }
}

}  // namespace mmd::compute
