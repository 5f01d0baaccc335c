#include "simulator/host/dx9_host.h"

#include <array>
#include <atomic>
#include <bit>
#include <utility>

#include "simulator/host/journal.h"

namespace sim {
namespace {

std::atomic<Journal*> currentJournal = nullptr;

constexpr size_t kCallbackCount = sizeof(mmd::MmdllHostRecord) / sizeof(void*);
using Callbacks = std::array<void*, kCallbackCount>;

template <size_t kIndex>
uint64_t Refuse() {
    if (Journal* journal = currentJournal) {
        journal->Misuse("call of the callback at " + std::to_string(kIndex * sizeof(void*)));
    }
    return 0;
}

template <size_t... kIndices>
Callbacks RefusingCallbacks(std::index_sequence<kIndices...>) {
    return {reinterpret_cast<void*>(&Refuse<kIndices>)...};
}

}  // namespace

mmd::MmdllHostRecord HostCallbackRecord(Journal& journal) {
    currentJournal = &journal;
    return std::bit_cast<mmd::MmdllHostRecord>(RefusingCallbacks(std::make_index_sequence<kCallbackCount>()));
}

}  // namespace sim
