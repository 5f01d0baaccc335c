#include "encode/first/engine/kept_outputs.h"

#include <algorithm>

namespace mmd::first {
namespace {

/// Copies `bytes` into `to`, and makes `bytes` point there.
template <typename Bytes>
void Move(Bytes& bytes, std::vector<std::byte>& to) {
    to.assign(bytes.begin(), bytes.end());
    bytes = to;
}

}  // namespace

void KeptOutputs::Add(const Output& output) {
    Kept& kept = outputs_.emplace_back(Kept{.output = output});
    Move(kept.output.data, kept.data);
    Move(kept.output.secondRegion, kept.secondRegion);
    Move(kept.output.feedback, kept.feedback);
}

size_t KeptOutputs::List(std::span<Output> outputs) const {
    if (!outputs.data()) return outputs_.size();
    const size_t count = std::min(outputs.size(), outputs_.size());
    for (size_t i = 0; i < count; ++i) outputs[i] = outputs_[i].output;
    return count;
}

bool KeptOutputs::Release(uint32_t frameId) {
    const auto last =
        std::ranges::find(outputs_, frameId, [](const Kept& kept) { return kept.output.frameId; });
    if (last == outputs_.end()) return false;
    outputs_.erase(outputs_.begin(), last + 1);
    return true;
}

}  // namespace mmd::first
