#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <type_traits>
#include <utility>

#include "simulator/host/callback.h"
#include "simulator/host/host.h"

namespace sim {

template <typename Value>
void NoteArgument(HostCall& call, Value value) {
    if constexpr (std::is_pointer_v<Value>) {
        call.arguments.push_back(reinterpret_cast<uint64_t>(value));
        using Record = std::remove_pointer_t<Value>;
        if constexpr (std::is_class_v<Record> && std::is_const_v<Record>) {
            const auto* bytes = reinterpret_cast<const std::byte*>(value);
            if (value) call.record.assign(bytes, bytes + sizeof(Record));
        }
    } else {
        call.arguments.push_back(static_cast<uint64_t>(value));
    }
}

template <typename Result>
Result ResultFrom(uint64_t word) {
    if constexpr (std::is_pointer_v<Result>) {
        return reinterpret_cast<Result>(word);
    } else {
        return static_cast<Result>(word);
    }
}

template <typename Result>
uint64_t WordFrom(Result result) {
    if constexpr (std::is_pointer_v<Result>) {
        return reinterpret_cast<uint64_t>(result);
    } else {
        return result;
    }
}

template <Callback kWhich, auto kFunction, auto kFindDevice>
struct Entrance;

/// What the library calls in place of `kFunction`: finds the device, and notes the call.
template <Callback kWhich, typename Result, typename Device, typename... Arguments,
          Result (*kFunction)(Device&, Arguments...), Device* (*kFindDevice)(HostHandle)>
struct Entrance<kWhich, kFunction, kFindDevice> {
    static Result Call(HostHandle handle, Arguments... arguments) {
        const HostScope hostScope;
        const auto start = std::chrono::steady_clock::now();
        Device* device = kFindDevice(handle);
        if (!device) return ResultFrom<Result>(RefusalOf(kWhich));
        Host& host = device->GetHost();
        const CallbackScope scope(host.journal, kWhich, start);
        HostCall call{.callback = kWhich};
        const bool isRecording = host.journal.recording;
        if (isRecording) (NoteArgument(call, arguments), ...);
        if (host.faults.TakeFailure(kWhich)) {
            call.result = RefusalOf(kWhich);
        } else if constexpr (std::is_void_v<Result>) {
            kFunction(*device, arguments...);
        } else {
            call.result = WordFrom(kFunction(*device, arguments...));
        }
        const uint64_t result = call.result;
        if (isRecording) host.journal.Note(std::move(call));
        return ResultFrom<Result>(result);
    }
};

}  // namespace sim
