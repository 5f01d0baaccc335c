#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <new>
#include <tuple>
#include <type_traits>

#include "compute/object.h"

// Applications send a command as a number and a block of memory: room for the answer, then the OpenCL call's
// parameters as a C++ compiler lays them out in a record. So the function's type says where they lie.

namespace mmd::compute {

class CommandQueue;
class Context;
class Event;
class Kernel;
class MemObject;

/// What a call returns if there is no memory for a new object of this type.
template <typename T>
inline constexpr CallStatus kNoMemory = CallStatus::OutOfHostMemory;
template <>
inline constexpr CallStatus kNoMemory<CommandQueue> = CallStatus::OutOfResources;
template <>
inline constexpr CallStatus kNoMemory<Event> = CallStatus::OutOfResources;
template <>
inline constexpr CallStatus kNoMemory<Kernel> = CallStatus::OutOfResources;
template <>
inline constexpr CallStatus kNoMemory<MemObject> = CallStatus::OutOfResources;

/// Reads the parameters of a command from its block, one after the other, and writes the answer.
class DispatchBlock {
public:
    DispatchBlock(void* block, size_t firstParameter)
        : block_(static_cast<std::byte*>(block)), next_(firstParameter) {}

    /// The next parameter. Handles of objects are checked: they become null if they aren't valid any more.
    template <typename T>
    T Take() {
        static_assert(std::is_trivially_copyable_v<T>);
        next_ = (next_ + alignof(T) - 1) / alignof(T) * alignof(T);
        T value;
        std::memcpy(&value, block_ + next_, sizeof(T));
        next_ += sizeof(T);
        if constexpr (std::is_same_v<T, Object*>) {
            // Retain and release take any object, even one whose surface has ended, which `Resolve` refuses.
            return Object::Find(value);
        } else if constexpr (std::is_convertible_v<T, const Object*>) {
            using Known = std::remove_cv_t<std::remove_pointer_t<T>>;
            return Resolve<Known>(const_cast<Known*>(value));
        } else {
            return value;
        }
    }
    template <typename T>
    void Answer(const T& value) {
        std::memcpy(block_, &value, sizeof(T));
    }

private:
    std::byte* const block_;
    size_t next_;
};

/// Whether all objects among the parameters belong to one context. Null ones are left to the command.
template <typename... Values>
bool AreOfOneContext(const Values&... values) {
    const Context* context = nullptr;
    [[maybe_unused]] const auto fits = [&context](const auto& value) {
        if constexpr (requires { value->GetContext(); }) {
            if (value && !context) context = &value->GetContext();
            return !value || context == &value->GetContext();
        } else {
            return true;
        }
    };
    return (fits(values) && ...);
}

/// Calls a function with the parameters from a block.
template <auto kFunction>
struct Call {
    static void Run(void* block) { Run(block, kFunction); }
    static constexpr size_t Bytes() { return Bytes(kFunction); }

private:
    template <typename... Parameters>
    static constexpr size_t Bytes(CallStatus (*)(Parameters...)) {
        return End<std::remove_cvref_t<Parameters>...>(sizeof(CallStatus));
    }
    template <typename T, typename... Parameters>
    static constexpr size_t Bytes(Result<T> (*)(Parameters...)) {
        return End<std::remove_cvref_t<Parameters>..., CallStatus*>(sizeof(T*));
    }
    // Where the parameters end that begin at `next`, rounded up to a whole pointer.
    template <typename... Parameters>
    static constexpr size_t End(size_t next) {
        const auto skip = [&next](size_t bytes, size_t alignment) {
            next = (next + alignment - 1) / alignment * alignment + bytes;
        };
        (skip(sizeof(Parameters), alignof(Parameters)), ...);
        return (next + alignof(void*) - 1) / alignof(void*) * alignof(void*);
    }

    // For functions that return a status, which takes the first four bytes.
    template <typename... Parameters>
    static void Run(void* memory, CallStatus (*function)(Parameters...)) {
        DispatchBlock block(memory, sizeof(CallStatus));
        const std::tuple<std::remove_cvref_t<Parameters>...> values{
            block.Take<std::remove_cvref_t<Parameters>>()...};
        if (!std::apply(AreOfOneContext<std::remove_cvref_t<Parameters>...>, values))
            return block.Answer(CallStatus::InvalidContext);
        try {
            block.Answer(std::apply(function, values));
        } catch (const std::bad_alloc&) {
            block.Answer(CallStatus::OutOfHostMemory);
        }
    }

    // For functions that make an object, in the first eight bytes, and check contexts themselves. The last
    // parameter points to the status.
    template <typename T, typename... Parameters>
    static void Run(void* memory, Result<T> (*function)(Parameters...)) {
        DispatchBlock block(memory, sizeof(T*));
        const std::tuple<std::remove_cvref_t<Parameters>...> values{
            block.Take<std::remove_cvref_t<Parameters>>()...};
        auto* const status = block.Take<CallStatus*>();
        Result<T> result(kNoMemory<T>);
        try {
            result = std::apply(function, values);
        } catch (const std::bad_alloc&) {
        }
        if (status) *status = result.status;
        block.Answer(result.object.GiveToApplication());
    }
};

/// A command and what runs it. `code`: a group of OpenCL's calls in its upper half, the call in the lower.
struct CommandRow {
    uint32_t code = 0;
    void (*run)(void* block) = nullptr;
};

/// A command whose block is `Record`, one of the records that applications include.
template <typename Record, auto kFunction>
constexpr CommandRow RowOf() {
    static_assert(sizeof(Record) == Call<kFunction>::Bytes());
    return {Record::kCommand, Call<kFunction>::Run};
}

// Answers to OpenCL's calls that the runtime doesn't have: an error, or null from those that make an object.
inline void Refuse(void* block) { DispatchBlock(block, 0).Answer(CallStatus::InvalidOperation); }
inline void AnswerWithNull(void* block) { DispatchBlock(block, 0).Answer(uint64_t{}); }

/// Adds a use of an object for the application. The object counts all of its uses, and once more those that
/// the application has, so that the application can't release others.
template <CallStatus kNoObject>
CallStatus Retain(Object* object) {
    if (!object) return kNoObject;
    object->Retain();
    object->GiveToApplication();
    return CallStatus::Success;
}

/// Ends a use that the application has. Fails if it has none left.
template <CallStatus kNoObject>
CallStatus Release(Object* object) {
    if (!object || !object->TakeFromApplication()) return kNoObject;
    object->Release();
    return CallStatus::Success;
}

}  // namespace mmd::compute
