#include "simulator/player/property_encoder.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "mmd/extension_records.h"

namespace sim {
namespace {

using mmd::operator""_guid;
constexpr mmd::Guid kPropertyEncoders = "84ad67f6-4c21-419a-9f0b-24f0578906c1"_guid;

enum PropertyCommandNumber : uint32_t {
    kCreate = 2,
    kGetProperty = 4,
    kSetProperty = 5,
    kEncodePicture = 13,
    kPoll = 14,
    kCreateWithCallback = 18,
};

}  // namespace

PropertyEncoder::PropertyEncoder(Dx9Device& device, Interface number, int32_t mode, const Callback* callback)
    : device_(device), interface_(number) {
    mmd::HostExtensionRequest request;
    request.guid = &kPropertyEncoders;
    request.video.width = static_cast<uint32_t>(number);
    if (device.Call<mmd::DeviceEntry::CreateExtensionDevice>(request) != 0) return;
    extension_ = request.extension;
    struct {
        uint32_t version = 0;
        int32_t mode = 0;
        const void* first = nullptr;
        const void* second = nullptr;
    } arguments{.mode = mode,
                .first = callback ? static_cast<const void*>(callback) : &session_,
                .second = &session_};
    const uint32_t withCallback = kCreateWithCallback + 2 * (number != Interface::KelH264);
    result_ = Command(callback ? withCallback : uint32_t{kCreate}, arguments);
}

PropertyEncoder::~PropertyEncoder() {
    if (extension_ != 0) device_.Call<mmd::DeviceEntry::DestroyExtensionDevice>(extension_);
}

uint32_t PropertyEncoder::Send(uint32_t number, std::span<const std::byte> arguments,
                               std::span<const SurfaceHandle> surfaces) {
    constexpr size_t kSession = 8, kStatus = 16, kArguments = 24;
    std::array<std::byte, 64> command{};
    std::memcpy(command.data(), &number, sizeof number);
    std::memcpy(command.data() + kSession, &session_, sizeof session_);
    std::ranges::copy(arguments, command.begin() + kArguments);
    std::array<mmd::HostVideoSample, 2> samples{};
    if (!surfaces.empty()) {
        samples[1].resource = surfaces[0].resource;
        samples[1].subresource = surfaces[0].subresource;
    }
    mmd::HostExtensionBlit blit;
    blit.extension = extension_;
    blit.data = command.data();
    blit.samples = samples.data();
    blit.sampleCount = surfaces.empty() ? 1 : 2;
    const uint32_t result = device_.Call<mmd::DeviceEntry::ExtensionExecute>(blit);
    uint32_t status = 0;
    std::memcpy(&status, command.data() + kStatus, sizeof status);
    return result != 0 && status == 0 ? result : status;
}

uint32_t PropertyEncoder::Get(uint32_t property, Value& value) {
    struct {
        uint64_t property;
        Value* value;
    } const arguments{property, &value};
    return Command(kGetProperty, arguments);
}

uint32_t PropertyEncoder::Set(uint32_t property, const Value& value) {
    struct {
        uint64_t property;
        Value value;
    } const arguments{property, value};
    return Command(kSetProperty, arguments);
}

uint32_t PropertyEncoder::Set(uint32_t property, uint64_t value) {
    Value present;
    if (const uint32_t status = Get(property, present); status != 0) return status;
    present.value = value;
    return Set(property, present);
}

uint32_t PropertyEncoder::SetSurface(uint32_t property, SurfaceHandle surface) {
    struct {
        uint64_t property;
        Value value;
    } const arguments{property, {.type = kHandle}};
    const bool isNone = surface.resource == 0;
    return Command(kSetProperty, arguments, std::span(&surface, isNone ? 0 : 1));
}

uint32_t PropertyEncoder::Encode(uint32_t* picture) {
    uint32_t number = 0;
    const uint32_t status = Command(NumberOf(kEncodePicture), &number);
    if (picture) *picture = number;
    return status;
}

std::optional<PropertyEncoder::Output> PropertyEncoder::Poll() {
    if (Command(NumberOf(kPoll)) != 0) return {};
    const uint32_t first = interface_ == Interface::KelHevc ? 100 : 96;
    std::array<uint64_t, 5> fields{};
    for (uint32_t i = 0; i < fields.size(); ++i) {
        Value value;
        // The host may refuse a call, yet the output stays where it is.
        for (int tries = 0; tries < 3 && Get(first + i, value) != 0; ++tries) {
        }
        fields[i] = value.value;
    }
    const auto& [picture, address, size, isFirst, isLast] = fields;
    const auto* const data = reinterpret_cast<const std::byte*>(address);
    return Output{.picture = static_cast<uint32_t>(picture),
                  .isFirst = isFirst != 0,
                  .isLast = isLast != 0,
                  .data = ByteList(data, data + size)};
}

}  // namespace sim
