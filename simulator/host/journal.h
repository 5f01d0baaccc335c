#pragma once

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace sim {

/// A callback that the library made.
struct HostCall {
    std::string callback;
    std::vector<uint64_t> arguments{};
    uint64_t result = 0;
    std::thread::id thread = std::this_thread::get_id();
};

/// An escape that reached the kernel-mode driver.
struct EscapeCall {
    uint32_t code = 0;
    uint32_t command = 0;  ///< of a driver request
    std::vector<std::byte> input{};
    std::vector<std::byte> output{};
    uint32_t status = 0;
    std::thread::id thread = std::this_thread::get_id();
};

/// Everything that the library asked of its host, in order. Calls may be noted from any thread; read the
/// lists when the library is quiet.
struct Journal {
    std::vector<HostCall> calls;
    std::vector<EscapeCall> escapes;
    /// Calls that no host would accept.
    std::vector<std::string> misuses;

    void Note(HostCall call);
    void Note(EscapeCall escape);
    void Misuse(std::string what);

    /// The last escape with this code or command; null without one.
    const EscapeCall* Last(uint32_t codeOrCommand) const;

private:
    std::mutex lock_;
};

}  // namespace sim
