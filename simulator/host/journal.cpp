/*
 * Keeps the record of what the library asks of the host, and knows for each thread whose code is
 * running. Note and Misuse append under the journal's lock, while Count and Last read without it.
 * The scope objects save the thread's state when they are made and restore it when they end, so
 * they must nest like the calls they stand for. Callback time is one sum for all threads.
 */
#include "simulator/host/journal.h"

#include <algorithm>
#include <span>
#include <utility>

#include "simulator/host/instruction_count.h"

namespace sim {
namespace {

using SteadyClock = std::chrono::steady_clock;

// Empty outside callbacks, and also while a callback calls the library, because LibraryScope
// clears it.
thread_local std::optional<Callback> currentCallback;
thread_local bool isHostAtWork = false;
thread_local int libraryCalls = 0;

/// Sets whether this thread runs the host's code, and returns the previous state. Callgrind doesn't count the
/// host's instructions.
bool SetHostAtWork(bool isAtWork) {
    if (isHostAtWork != isAtWork) {
        // The macro flips Callgrind's state rather than setting it, so it may run just when the
        // flag changes; a nested host scope would otherwise turn counting on again.
        CALLGRIND_TOGGLE_COLLECT;
    }
    return std::exchange(isHostAtWork, isAtWork);
}

int64_t NanosecondsSince(SteadyClock::time_point start) {
    return std::chrono::duration_cast<std::chrono::nanoseconds>(SteadyClock::now() - start).count();
}

template <typename Entry>
const Entry* FindLast(const std::vector<Entry>& entries, auto isWanted) {
    const auto found = std::find_if(entries.rbegin(), entries.rend(), isWanted);
    return found == entries.rend() ? nullptr : &*found;
}

}  // namespace

void Journal::Note(HostCall call) {
    const std::scoped_lock lock(lock_);
    calls.push_back(std::move(call));
}

void Journal::Note(EscapeCall escape) {
    const std::scoped_lock lock(lock_);
    escapes.push_back(std::move(escape));
}

void Journal::Note(SentWork work) {
    const std::scoped_lock lock(lock_);
    submissions.push_back(std::move(work));
}

void Journal::Misuse(const std::string& what) {
    const std::scoped_lock lock(lock_);
    misuses.push_back(currentCallback ? NameOf(*currentCallback) + ": " + what : what);
}

ptrdiff_t Journal::Count(Callback callback, size_t begin) const {
    return std::ranges::count(std::span(calls).subspan(begin), callback, &HostCall::callback);
}

const HostCall* Journal::Last(Callback callback) const {
    return FindLast(calls, [&](const HostCall& call) { return call.callback == callback; });
}

const EscapeCall* Journal::Last(uint32_t codeOrCommand) const {
    return FindLast(escapes, [&](const EscapeCall& escape) {
        return escape.code == codeOrCommand || escape.command == codeOrCommand;
    });
}

bool IsHostAtWork() { return isHostAtWork; }

HostScope::HostScope() : outer_(SetHostAtWork(true)) {}

HostScope::~HostScope() { SetHostAtWork(outer_); }

CallbackScope::CallbackScope(Journal& journal, Callback callback, Time start)
    : journal_(journal), outer_(std::exchange(currentCallback, callback)), start_(start) {}

CallbackScope::~CallbackScope() {
    journal_.callbackTime_ += NanosecondsSince(start_);
    currentCallback = outer_;
}

bool IsLibraryCalled() { return libraryCalls > 0; }

LibraryScope::LibraryScope(Journal& journal)
    : journal_(journal),
      wasHost_(SetHostAtWork(false)),
      outer_(std::exchange(currentCallback, std::nullopt)),
      start_(SteadyClock::now()) {
    ++libraryCalls;
}

LibraryScope::~LibraryScope() {
    --libraryCalls;
    // A callback of 10 ms that spends 4 ms in the library adds 10 and takes away 4, which leaves
    // 6.
    if (outer_) journal_.callbackTime_ -= NanosecondsSince(start_);
    currentCallback = outer_;
    SetHostAtWork(wasHost_);
}

}  // namespace sim
