#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "programs/shaders/constants.h"
#include "simulator/gpu/programs/byte_rows.h"
#include "simulator/gpu/shading/shader_arguments.h"

namespace sim {

namespace records = programs::records;

/// Arguments of compute shaders that work on planes. Their buffers are in the slots from 12 on.
class PlaneArguments : public ShaderArguments {
public:
    explicit PlaneArguments(const Dispatch& dispatch)
        : ShaderArguments(dispatch.bindings), dispatch_(dispatch) {}

    ByteRows Plane(uint32_t unit) const { return ByteRows(Loaded(unit)); }
    ByteRows Plane(uint32_t buffer, uint32_t pitch) const { return ByteRows(Memory(12 + buffer), pitch); }
    /// A buffer as an array of `count` values; empty, with a fault, if it is smaller.
    template <typename T>
    std::span<T> Values(uint32_t buffer, size_t count) const {
        const Buffer memory = Memory(12 + buffer);
        if (AreValid() && memory.memory.size() >= count * sizeof(T))
            return {reinterpret_cast<T*>(memory.memory.data()), count};
        dispatch_.work.Report(FaultKind::OutOfBounds, memory.address, "a shader needs ", count, " numbers");
        Refuse();
        return {};
    }
    /// The first column or row that the threads don't cover. The first thread is at the picture's first
    /// pixel, and each does `perThread` columns.
    uint32_t EndOfColumns(uint32_t perThread = 4) const { return dispatch_.block.globalSize[0] * perThread; }
    uint32_t EndOfRows() const { return dispatch_.block.globalSize[1]; }

private:
    const Dispatch& dispatch_;
};

/// A region of a plane; columns are bytes.
struct PlanePart {
    uint32_t left = 0;
    uint32_t top = 0;
    uint32_t right = 0;
    uint32_t bottom = 0;

    /// Clips the region to the plane.
    PlanePart CutTo(const ByteRows& plane) const {
        return {left, top, std::min(right, plane.Width()), std::min(bottom, plane.Height())};
    }
};

/// Calls `run(from, to, count)` for each row of the region that is in both planes.
template <typename Run>
void ForEachPartRow(const PlanePart& wanted, const ByteRows& source, const ByteRows& target, Run run) {
    const PlanePart part = wanted.CutTo(source).CutTo(target);
    if (part.left >= part.right || part.top >= part.bottom) return;
    const uint32_t count = part.right - part.left;
    ForEachBand(part.bottom - part.top, count, [&](uint32_t first, uint32_t last) {
        for (uint32_t y = part.top + first; y < part.top + last; ++y)
            run(source[y] + part.left, target[y] + part.left, count);
    });
}

inline uint8_t ToByte(float value) { return uint8_t(std::clamp(value, 0.0f, 255.0f) + 0.5f); }

/// A dither pattern between -0.5 and 0.5, to be added before rounding to bytes, so that changes smaller than
/// one step affect some of the pixels. Whole numbers stay the same.
inline float DitherAt(int64_t x, int64_t y) {
    return (float((193 * x + 145 * y) & 255) + 0.5f) / 256 - 0.5f;  // evenly spread in each row and column
}

}  // namespace sim
