#pragma once

namespace mmd {

/// Learns what becomes of the sequences that a writer has begun.
class SequenceObserver {
public:
    /// The host lets the GPU run all that was committed.
    virtual void OnSubmitted() = 0;
    /// Something that wasn't submitted yet doesn't get to the GPU.
    virtual void OnLost() = 0;

protected:
    ~SequenceObserver() = default;
};

}  // namespace mmd
