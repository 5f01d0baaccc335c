#pragma once

#include <array>
#include <bit>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <type_traits>
#include <utility>

#include "simulator/host/callback.h"
#include "simulator/host/host.h"

namespace sim {

/// Adds an argument to the record of a call, and a copy of the structure that it points to.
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

/// Converts a callback's result from the journal's 64-bit value.
template <typename Result>
Result ResultFrom(uint64_t word) {
    if constexpr (std::is_pointer_v<Result>) {
        return reinterpret_cast<Result>(word);
    } else {
        return static_cast<Result>(word);
    }
}

/// Converts a callback's result to the journal's 64-bit value.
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

/// The function that the library calls for callback `kWhich`. It finds the device by its handle, calls
/// `kFunction` unless a test has planned a failure, and records the call in the journal.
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

/// Makes a record of callbacks that all fail and report a misuse, until the host replaces those that it
/// serves. `kFirst` is the number of the record's first callback.
template <typename Record, uint16_t kFirst, auto kFindDevice>
struct CallbackRecord {
    static Record Make() { return Make(std::make_index_sequence<kPlaces>()); }

    /// Sets callbacks to null that `faults` marks as missing, as in older or newer hosts.
    static void Thin(Record& record, const FaultPlan& faults) {
        auto places = std::bit_cast<Places>(record);
        for (size_t i = 0; i < kPlaces; ++i)
            if (faults.IsMissing(At(i))) places[i] = nullptr;
        record = std::bit_cast<Record>(places);
    }

private:
    static constexpr size_t kPlaces = sizeof(Record) / sizeof(void*);
    using Places = std::array<void*, kPlaces>;

    static constexpr Callback At(size_t place) {
        return static_cast<Callback>(kFirst + place * sizeof(void*));
    }
    template <Callback kWhich>
    static uint64_t Refuse(HostHandle handle) {
        if (const auto* const device = kFindDevice(handle)) {
            const CallbackScope scope(device->GetHost().journal, kWhich);
            device->GetHost().journal.Misuse("not served");
        }
        return RefusalOf(kWhich);
    }
    template <size_t... kIndices>
    static Record Make(std::index_sequence<kIndices...>) {
        return std::bit_cast<Record>(Places{reinterpret_cast<void*>(&Refuse<At(kIndices)>)...});
    }
};

}  // namespace sim
