#include "services/debug_print.h"

#include <array>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <span>
#include <string>
#include <string_view>

#include "platform/clock.h"
#include "platform/event_log.h"
#include "platform/files.h"
#include "platform/no_throw.h"
#include "platform/process.h"

namespace mmd {
namespace {

constinit std::atomic<uint32_t> printFlags = 0;

/// Adds the line to the thread's file, which is created if necessary.
void AppendToFile(std::string_view line, uint32_t thread, uint32_t process) {
    std::array<char, 64> name;
    std::snprintf(name.data(), name.size(), "RIRDebugPrintT%04xP%04x.txt", thread, process);
    const std::string path = platform::PathOf(platform::Place::Temporary) + name.data();
    if (auto file = platform::File::Open(path, platform::Mode::Append)) {
        file->Write(std::as_bytes(std::span(line)));
    }
}

}  // namespace

void SetDebugPrintFlags(uint32_t flags) { printFlags.store(flags, std::memory_order_relaxed); }

/// Prints a line for developers, after the time, the thread and the process.
void DebugPrint(const char* format, ...) noexcept {
    const uint32_t flags = printFlags.load(std::memory_order_relaxed);
    if (flags == 0) return;
    const uint32_t thread = platform::CurrentThreadId();
    const uint32_t process = platform::CurrentProcess().id;
    std::array<char, 2048> line;
    // Seconds in single precision, which loses milliseconds after some hours.
    const int prefix =
        std::snprintf(line.data(), line.size(), "<<[TIME] %.3fs [THREAD] %04x [PID] %04x>>    ",
                      static_cast<double>(static_cast<float>(platform::UptimeMs()) / 1000), thread, process);
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(line.data() + prefix, line.size() - static_cast<size_t>(prefix), format, arguments);
    va_end(arguments);

    if (flags & kPrintToDebugger) platform::DebugOutput(line.data());
    if (flags & kPrintToFile) {
        platform::OrNothing([&] { AppendToFile(line.data(), thread, process); });
    }
}

}  // namespace mmd
