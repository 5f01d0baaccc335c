#include "simulator/host/kernel_driver.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>
#include <string>
#include <string_view>

#include "platform/text.h"

namespace sim {
namespace {

using In = std::span<const std::byte>;
using Out = std::span<std::byte>;

constexpr uint32_t kDriverRequest = 0x03000000;
constexpr uint32_t kRefused = 1;
/// Clocks travel in units of 10 kHz.
constexpr uint32_t kUnitsPerMHz = 100;

template <typename T = uint32_t>
T Read(In block, size_t offset) {
    T value;
    std::memcpy(&value, block.data() + offset, sizeof(T));
    return value;
}

void Put(Out block, size_t offset, uint32_t value) {
    std::memcpy(block.data() + offset, &value, sizeof(value));
}

void PutText(Out block, size_t offset, size_t capacity, std::string_view text) {
    const Out field = block.subspan(offset, capacity);
    std::ranges::fill(field, std::byte{});
    std::memcpy(field.data(), text.data(), std::min(text.size(), capacity - 1));
}

/// Texts lie in the caller's own memory; the block holds their addresses.
template <typename Char>
Char* AddressAt(In block, size_t offset) {
    return reinterpret_cast<Char*>(Read<uint64_t>(block, offset));
}

/// A value of the driver's own key by the name that the description uses.
std::string ValueName(In request) {
    const std::string name = AddressAt<const char>(request, 28);
    const char* subkey = AddressAt<const char>(request, 52);
    return subkey && *subkey ? std::string(subkey) + "\\" + name : name;
}

constexpr uint32_t kTextValue = 1;

/// Texts travel as UTF-16, values of other types as they are.
uint32_t ReadValue(HostDescription& host, In request, Out) {
    const auto value = host.driverValues.find(ValueName(request));
    if (value == host.driverValues.end()) return kRefused;
    const uint32_t capacity = Read(request, 36);
    const auto hand = [&](const void* data, size_t size) {
        if (size > capacity) return kRefused;
        std::memcpy(AddressAt<void>(request, 44), data, size);
        return 0u;
    };
    if (Read(request, 24) != kTextValue) return hand(value->second.data(), value->second.size());
    const std::u16string text = mmd::platform::ToUtf16(value->second);
    return hand(text.c_str(), (text.size() + 1) * sizeof(char16_t));
}

uint32_t WriteValue(HostDescription& host, In request, Out) {
    std::string& value = host.driverValues[ValueName(request)];
    const uint32_t size = Read(request, 36);
    if (Read(request, 24) != kTextValue) {
        value.assign(AddressAt<const char>(request, 44), size);
    } else {
        const std::u16string_view text(AddressAt<const char16_t>(request, 44), size / sizeof(char16_t));
        value = mmd::platform::ToUtf8(text.substr(0, text.find(u'\0')));
    }
    return 0;
}

/// The clocks of this moment, at the places that a request has for them.
template <size_t kEngine, size_t kMemory, uint32_t kUnits = kUnitsPerMHz>
uint32_t PresentClocks(HostDescription& host, In, Out out) {
    Put(out, kEngine, host.clocks.engine * kUnits);
    Put(out, kMemory, host.clocks.memory * kUnits);
    return 0;
}

/// Answers whose words at these places are 0.
template <size_t... kOffsets>
uint32_t Zeros(HostDescription&, In, Out out) {
    (Put(out, kOffsets, 0), ...);
    return 0;
}

/// Every driver request begins with the same frame, which counts the parameters behind it.
bool HasRequestFrame(In request) {
    const auto size = static_cast<uint32_t>(request.size());
    return Read(request, 0) == size - 4 && Read(request, 4) == 16 && Read(request, 12) == 0 &&
           Read(request, 16) == 0 && (size == 20 || Read(request, 20) == size - 20);
}

/// One kind of escape or request: the blocks that it takes, and what the driver does with them.
struct Row {
    uint32_t code;
    size_t inputSize;
    size_t outputSize;
    uint32_t (*answer)(HostDescription& host, In in, Out out);
};

uint32_t DescribeDisplay(HostDescription& host, In in, Out out) {
    constexpr uint32_t k32BitsPerPixel = 22;
    const uint32_t index = Read(in, 4);
    if (index >= 6) return kRefused;
    if (index >= host.displays.size()) return Zeros<4, 8, 12, 16, 20>(host, in, out);
    Put(out, 4, 1);
    Put(out, 8, host.displays[index].width);
    Put(out, 12, host.displays[index].height);
    Put(out, 16, 0);
    Put(out, 20, k32BitsPerPixel);
    return 0;
}

uint32_t DescribeFirmwareAndMemory(HostDescription& host, In, Out out) {
    constexpr uint32_t kMemoryTypeValid = 1 << 5;
    Put(out, 8, kMemoryTypeValid);
    PutText(out, 16, 24, "7.1.0");
    PutText(out, 40, 64, "VIDEO-0001");
    PutText(out, 104, 24, "2019/06/01 12:00");
    PutText(out, 148, 48, host.memoryType);
    return 0;
}

/// Engine and memory clock from low to high, then the video engines' clocks.
uint32_t DescribePowerLevel(HostDescription& host, In, Out out) {
    Put(out, 8, host.clocks.engine * kUnitsPerMHz / 4);
    Put(out, 12, host.clocks.engine * kUnitsPerMHz);
    Put(out, 16, host.clocks.memory * kUnitsPerMHz / 4);
    Put(out, 20, host.clocks.memory * kUnitsPerMHz);
    Put(out, 24, host.clocks.video * kUnitsPerMHz);
    Put(out, 28, host.clocks.decode * kUnitsPerMHz);
    return 0;
}

uint32_t DescribePowerManagement(HostDescription&, In in, Out out) {
    constexpr uint32_t kTakesRequests = 14;
    const uint32_t answer = Read(in, 24) == kTakesRequests;
    for (size_t offset : {8, 12, 16, 20}) Put(out, offset, answer);
    return 0;
}

constexpr Row kEscapes[] = {
    {0x01000B03, 80, 420, Zeros<12, 16>},  // overlays in use, decode contexts
    {0x01002203, 32, 96, DescribeDisplay},
    {0x03003D03, 68, 68, Zeros<8>},  // switchable graphics
    {0x08000103, 64, 140, Zeros<0, 4, 8>},
};

constexpr Row kRequests[] = {
    {0x0022000F, 20, 36, Zeros<8>},  // power support
    {0x00400105, 20, 92, Zeros<44, 52>},
    {0x0040010D, 100, 84, ReadValue},
    {0x00400116, 100, 84, WriteValue},
    {0x00400132, 20, 196, DescribeFirmwareAndMemory},
    {0x0040013F, 20, 36,
     [](HostDescription& host, In in, Out out) {
         constexpr uint32_t kBothValid = 3;
         Put(out, 8, kBothValid);
         return PresentClocks<16, 20>(host, in, out);
     }},
    {0x00C00001, 28, 28, DescribePowerManagement},
    {0x00C00003, 20, 24, PresentClocks<12, 20>},
    {0x00C0001F, 32, 32, PresentClocks<12, 20>},
    {0x00C00028, 36, 36, DescribePowerLevel},
    {0x00C0003F, 20, 40, PresentClocks<8, 12>},
    {0x00C0009B, 20, 772, PresentClocks<20, 60, 1>},
};

}  // namespace

KernelDriver::KernelDriver(const HostDescription& description, Journal& journal, FaultPlan& faults)
    : description_(description), journal_(journal), faults_(faults) {}

uint32_t KernelDriver::Answer(uint32_t code, In input, Out output, const EscapeExtras& extras) {
    const uint32_t command = code == kDriverRequest && input.size() >= 20 ? Read(input, 8) : 0;
    const uint32_t status = Respond(code, command, input, output);
    if (journal_.recording) {
        journal_.Note(EscapeCall{.code = code,
                                 .command = command,
                                 .input{input.begin(), input.end()},
                                 .output{output.begin(), output.end()},
                                 .extras = extras,
                                 .status = status});
    }
    return status;
}

uint32_t KernelDriver::Respond(uint32_t code, uint32_t command, In input, Out output) {
    const bool isRequest = code == kDriverRequest;
    const uint32_t key = isRequest ? command : code;
    const auto rows = isRequest ? std::span<const Row>(kRequests) : std::span<const Row>(kEscapes);
    const auto row = std::ranges::find_if(rows, [&](const Row& candidate) {
        return candidate.code == key && candidate.inputSize == input.size() &&
               candidate.outputSize == output.size();
    });
    if (row == rows.end() || (isRequest && !HasRequestFrame(input))) {
        std::array<char, 96> text;
        std::snprintf(text.data(), text.size(), "%s 0x%08X with %zu bytes for %zu",
                      isRequest ? "driver request" : "escape", key, input.size(), output.size());
        journal_.Misuse(text.data());
        return kRefused;
    }

    std::unique_lock lock(lock_);
    if (const auto status = faults_.TakeEscapeFailure(key)) return *status;
    if (const FaultPlan::EscapeReply reply = faults_.FindEscapeReply(key)) {
        lock.unlock();
        return reply(input, output);
    }
    return row->answer(description_, input, output);
}

}  // namespace sim
