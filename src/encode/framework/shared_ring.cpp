#include "encode/framework/shared_ring.h"

namespace mmd {

/// Reads `bytes` from `offset` of `ring` on. If they wrap around its end, the result is a copy in `joined`.
std::span<std::byte> ReadRing(std::span<std::byte> ring, size_t offset, size_t bytes,
                              std::vector<std::byte>& joined) {
    const std::span<std::byte> end = ring.subspan(offset);
    if (bytes <= end.size()) return end.first(bytes);
    const std::span<std::byte> begin = ring.first(bytes - end.size());
    joined.assign(end.begin(), end.end());
    joined.insert(joined.end(), begin.begin(), begin.end());
    return joined;
}

/// How many entries the engine has ever written, from its index `place`, which wraps at the ring's end.
uint64_t CountWritten(const std::atomic<uint64_t>& taken, std::atomic_ref<uint32_t> place, uint64_t length) {
    for (;;) {
        const uint64_t before = taken;
        const uint32_t written = place.load(std::memory_order_acquire);
        // Unread entries are the distance from the reader's index (`taken` modulo `length`) to the engine's.
        // Both only fit together if no entry was taken meanwhile.
        if (taken == before) return before + (written % length + length - before % length) % length;
    }
}

}  // namespace mmd
