#pragma once

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <type_traits>
#include <vector>

#include "simulator/gpu/submission.h"
#include "simulator/host/callback.h"
#include "simulator/host/handles.h"

namespace sim {

/// A callback that the library made.
struct HostCall {
    Callback callback{};
    std::vector<uint64_t> arguments{};  ///< behind the device, pointers included
    std::vector<std::byte> record{};    ///< a copy of the record that the library passed, if any
    uint64_t result = 0;
    std::thread::id thread = std::this_thread::get_id();

    template <typename T>
    T Record() const {
        static_assert(std::is_trivially_copyable_v<T>);
        T value{};
        if (record.size() == sizeof(T)) std::memcpy(&value, record.data(), sizeof(T));
        return value;
    }
};

/// What an escape carries besides its blocks.
struct EscapeExtras {
    HostHandle stream = 0;  ///< of the device that sends it
    uint32_t flags = 0;
    uint32_t word = 0;
    uint64_t longWord = 0;
};

/// An escape that reached the kernel-mode driver.
struct EscapeCall {
    uint32_t code = 0;
    uint32_t command = 0;  ///< of a driver request
    std::vector<std::byte> input{};
    std::vector<std::byte> output{};
    EscapeExtras extras{};
    uint32_t status = 0;
    std::thread::id thread = std::this_thread::get_id();
};

/// A stretch of commands that the host sent to the GPU.
struct SentWork {
    Engine engine{};
    HostHandle context = 0;
    std::vector<uint32_t> dwords{};
    std::vector<Relocation> references{};  ///< their allocations as the GPU numbers them
    uint64_t number = 0;                   ///< of its completion
};

/// Everything that the library asked of its host, in order. Calls may be noted from any thread; read the
/// lists when the library is quiet.
struct Journal {
    std::vector<HostCall> calls;
    std::vector<EscapeCall> escapes;
    std::vector<SentWork> submissions;
    /// Calls that no host would accept.
    std::vector<std::string> misuses;

    /// Off, only misuses are noted: for benchmarks.
    std::atomic<bool> recording = true;

    void Note(HostCall call);
    void Note(EscapeCall escape);
    void Note(SentWork work);
    /// Names the callback in which it happens.
    void Misuse(const std::string& what);

    /// Calls of this kind, from that one on.
    ptrdiff_t Count(Callback callback, size_t begin = 0) const;
    /// The last call or escape of this kind; null without one.
    const HostCall* Last(Callback callback) const;
    const EscapeCall* Last(uint32_t codeOrCommand) const;

    /// What the library's callbacks have taken so far, the simulated GPU's work included.
    std::chrono::nanoseconds TimeInCallbacks() const {
        return std::chrono::nanoseconds(callbackTime_.load());
    }

private:
    friend class CallbackScope;
    friend class LibraryScope;

    std::mutex lock_;
    std::atomic<int64_t> callbackTime_ = 0;
};

/// Whether this thread is in the host's own code. What a test plans for the library, such as memory that runs
/// out, must not reach the host.
bool IsHostAtWork();

/// Lives while a test has the host do something.
class HostScope {
public:
    HostScope();
    HostScope(const HostScope&) = delete;
    HostScope& operator=(const HostScope&) = delete;
    ~HostScope();

private:
    const bool outer_;
};

/// Lives while this thread is in a callback of the host.
class CallbackScope {
public:
    using Time = std::chrono::steady_clock::time_point;

    CallbackScope(Journal& journal, Callback callback, Time start = std::chrono::steady_clock::now());
    CallbackScope(const CallbackScope&) = delete;
    CallbackScope& operator=(const CallbackScope&) = delete;
    ~CallbackScope();

private:
    const HostScope host_;
    Journal& journal_;
    const std::optional<Callback> outer_;
    const std::chrono::steady_clock::time_point start_;
};

/// Whether this thread is in a call of the library's, or in what the host does for that.
bool IsLibraryCalled();

/// Lives while the host calls the library. Inside of a callback that time is not the host's.
class LibraryScope {
public:
    explicit LibraryScope(Journal& journal);
    LibraryScope(const LibraryScope&) = delete;
    LibraryScope& operator=(const LibraryScope&) = delete;
    ~LibraryScope();

private:
    Journal& journal_;
    const bool wasHost_;
    const std::optional<Callback> outer_;
    const std::chrono::steady_clock::time_point start_;
};

}  // namespace sim
