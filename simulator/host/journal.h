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

/// A call of a host's callback by the library.
struct HostCall {
    Callback callback{};
    std::vector<uint64_t> arguments{};  ///< after the device; pointers as numbers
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

/// What an escape carries in addition to its input and output.
struct EscapeExtras {
    HostHandle stream = 0;  ///< graphics context of the device that sends it
    uint32_t flags = 0;
    uint32_t word = 0;
    uint64_t longWord = 0;
};

/// An escape: a message from the library to the kernel-mode driver.
struct EscapeCall {
    uint32_t code = 0;
    uint32_t command = 0;  ///< of a driver request
    std::vector<std::byte> input{};
    std::vector<std::byte> output{};
    EscapeExtras extras{};
    uint32_t status = 0;
    std::thread::id thread = std::this_thread::get_id();
};

/// A command buffer that the host has submitted to the GPU.
struct SentWork {
    Engine engine{};
    HostHandle context = 0;
    std::vector<uint32_t> dwords{};
    std::vector<Relocation> references{};  ///< with the GPU's numbers of the allocations
    uint64_t number = 0;                   ///< of the submission
};

/// Records everything that the library asks of its host, for tests to check. Any thread may add entries; read
/// the lists only while the library is idle.
struct Journal {
    std::vector<HostCall> calls;
    std::vector<EscapeCall> escapes;
    std::vector<SentWork> submissions;
    /// Calls that a real host would reject, misunderstand or crash on.
    std::vector<std::string> misuses;

    /// False: only misuses are recorded, which saves time in benchmarks.
    std::atomic<bool> recording = true;

    void Note(HostCall call);
    void Note(EscapeCall escape);
    void Note(SentWork work);
    /// Records a misuse, with the name of the callback that this thread is in.
    void Misuse(const std::string& what);

    /// Counts calls of this callback in `calls`, from index `begin` on.
    ptrdiff_t Count(Callback callback, size_t begin = 0) const;
    /// The last call of this callback, or the last escape with this code or command; null if there is none.
    const HostCall* Last(Callback callback) const;
    const EscapeCall* Last(uint32_t codeOrCommand) const;

    /// Time that the library has spent in callbacks so far, including the simulated GPU's work.
    std::chrono::nanoseconds TimeInCallbacks() const {
        return std::chrono::nanoseconds(callbackTime_.load());
    }

private:
    friend class CallbackScope;
    friend class LibraryScope;

    std::mutex lock_;
    std::atomic<int64_t> callbackTime_ = 0;
};

/// Whether this thread is running the host's own code. Failures that a test plans for the library, such as
/// memory that runs out, must not hit the host.
bool IsHostAtWork();

/// Marks this thread as running the host's own code while it lives.
class HostScope {
public:
    HostScope();
    HostScope(const HostScope&) = delete;
    HostScope& operator=(const HostScope&) = delete;
    ~HostScope();

private:
    const bool outer_;
};

/// Marks this thread as being in a callback of the host while it lives.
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

/// Whether this thread is in a call of the library, or in a callback that the library has made from there.
bool IsLibraryCalled();

/// Lives while the host calls the library. If that happens within a callback, the time doesn't count as the
/// host's.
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
