/*
 * Talks to an encoder through numbered commands on a channel, packing each one into a fixed
 * 64-byte record. The constructors open a session, whose id then travels in each later command, so
 * commands other than creation need a session that opened. Settings, encoding and polling go
 * through `Send`, which also reads the status back out of the record. `Poll` first asks whether an
 * output is ready, then fetches its fields as properties and copies the data, and `Collect`
 * repeats that until a poll reports anything but success.
 */
#include "simulator/player/property_encoder.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "mmd/property_encoder_records.h"

namespace sim {
namespace {

// Numbers as the H264 interface counts them. Creation without callback and both property commands
// are used unchanged for the other interfaces, while encoding and polling pass through `NumberOf`,
// and `Open` shifts creation with a callback itself.
enum PropertyCommandNumber : uint32_t {
    kCreate = static_cast<uint32_t>(mmd::PropertyEncoderCommand::Create),
    kGetProperty = static_cast<uint32_t>(mmd::PropertyEncoderCommand::GetProperty),
    kSetProperty = static_cast<uint32_t>(mmd::PropertyEncoderCommand::SetProperty),
    kEncodePicture = static_cast<uint32_t>(mmd::PropertyEncoderCommand::Encode),
    kPoll = static_cast<uint32_t>(mmd::PropertyEncoderCommand::Poll),
    kCreateWithCallback = static_cast<uint32_t>(mmd::PropertyEncoderCommand::CreateWithNotice),
};

}  // namespace

PropertyEncoder::PropertyEncoder(Dx9Device& device, Interface number, int32_t mode, const Callback* callback)
    : channel_(device, static_cast<uint32_t>(number)), interface_(number) {
    Open(mode, callback);
}

PropertyEncoder::PropertyEncoder(Dx11Device& device, Interface number, int32_t mode, const Callback* callback)
    : channel_(device, static_cast<uint32_t>(number)), interface_(number) {
    Open(mode, callback);
}

// Without a channel nothing is sent: `session_` stays 0 and `result_` keeps `kFailed`.
void PropertyEncoder::Open(int32_t mode, const Callback* callback) {
    if (!channel_) return;
    struct {
        uint32_t version = 0;
        int32_t mode = 0;
        const void* first = nullptr;
        // Creation stores the new session through this address, the only way `session_` gets a
        // value.
        const void* second = nullptr;
    } arguments{.mode = mode,
                .first = callback ? static_cast<const void*>(callback) : &session_,
                .second = &session_};
    // The other interfaces have this command two numbers higher, not one as in `NumberOf`.
    const uint32_t withCallback = kCreateWithCallback + 2 * (interface_ != Interface::H264);
    result_ = Command(callback ? withCallback : uint32_t{kCreate}, arguments);
}

uint32_t PropertyEncoder::Send(uint32_t number, std::span<const std::byte> arguments,
                               std::span<const SurfaceHandle> surfaces) {
    // Arguments start at byte 24 of 64, so at most 40 bytes fit. `Set` needs 32: 8 for the
    // property and 24 for the value.
    constexpr size_t kSession = 8, kStatus = 16, kArguments = 24;
    std::array<std::byte, 64> command{};
    std::memcpy(command.data(), &number, sizeof number);
    std::memcpy(command.data() + kSession, &session_, sizeof session_);
    std::ranges::copy(arguments, command.begin() + kArguments);
    const uint32_t result = channel_.Send(command.data(), surfaces);
    uint32_t status = 0;
    std::memcpy(&status, command.data() + kStatus, sizeof status);
    // The record's status wins. The channel's own result counts only if the record shows no error,
    // so that a call that failed before writing a status isn't taken for success.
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

// Reads the property first to keep its type and extra field. If that fails, nothing is set.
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
    // The surface travels beside the record while the value in it stays 0. A null surface sends an
    // empty list, which leaves just the zero handle.
    const bool isNone = surface.resource == 0;
    return Command(kSetProperty, arguments, std::span(&surface, isNone ? 0 : 1));
}

uint32_t PropertyEncoder::Encode(uint32_t* picture) {
    uint32_t number = 0;
    const uint32_t status = Command(NumberOf(kEncodePicture), &number);
    // Written on failure too, as 0 if the call stored no number.
    if (picture) *picture = number;
    return status;
}

uint32_t PropertyEncoder::PollStatus() { return Command(NumberOf(kPoll)); }

std::optional<PropertyEncoder::Output> PropertyEncoder::Poll() {
    if (PollStatus() != 0) return {};
    const uint32_t first = interface_ == Interface::Hevc ? mmd::EncodeHevcProperty::kFirstOutput
                                                         : mmd::EncodeH264Property::kFirstOutput;
    // Five consecutive properties, in the order in which they are unpacked below.
    std::array<uint64_t, 5> fields{};
    for (uint32_t i = 0; i < fields.size(); ++i) {
        Value value;
        // Tests let host calls fail, but the output stays available.
        for (int tries = 0; tries < 3 && Get(first + i, value) != 0; ++tries) {
        }
        fields[i] = value.value;
    }
    const auto& [picture, address, size, isFirst, isLast] = fields;
    // The output is an address in this process, so its bytes are copied before another poll can
    // move on.
    const auto* const data = reinterpret_cast<const std::byte*>(address);
    return Output{.picture = static_cast<uint32_t>(picture),
                  .isFirst = isFirst != 0,
                  .isLast = isLast != 0,
                  .data = ByteList(data, data + size)};
}

void PropertyEncoder::Collect(ByteList& stream) {
    while (const auto output = Poll()) stream.insert(stream.end(), output->data.begin(), output->data.end());
}

}  // namespace sim
