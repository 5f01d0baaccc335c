#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "programs/shaders/constants.h"
#include "simulator/gpu/programs/byte_rows.h"
#include "simulator/gpu/shading/shader_arguments.h"

namespace sim {

namespace records = programs::records;

/// What compute shaders get that work on planes. Their buffers have slots from 12 on.
class PlaneArguments : public ShaderArguments {
public:
    explicit PlaneArguments(const Dispatch& dispatch)
        : ShaderArguments(dispatch.bindings), dispatch_(dispatch) {}

    ByteRows Plane(uint32_t unit) const { return ByteRows(Loaded(unit)); }
    ByteRows Plane(uint32_t buffer, uint32_t pitch) const { return ByteRows(Memory(12 + buffer), pitch); }
    /// A buffer of numbers; empty, with a fault, when it holds fewer.
    template <typename T>
    std::span<T> Values(uint32_t buffer, size_t count) const {
        const Buffer memory = Memory(12 + buffer);
        if (AreValid() && memory.memory.size() >= count * sizeof(T))
            return {reinterpret_cast<T*>(memory.memory.data()), count};
        dispatch_.work.Report(FaultKind::OutOfBounds, memory.address, "a shader needs ", count, " numbers");
        Refuse();
        return {};
    }
    /// Where the threads end, of which the first stands at the picture's first pixel, if each does so much.
    uint32_t EndOfColumns(uint32_t perThread = 4) const { return dispatch_.block.globalSize[0] * perThread; }
    uint32_t EndOfRows() const { return dispatch_.block.globalSize[1]; }

private:
    const Dispatch& dispatch_;
};

/// Columns of bytes, and rows.
struct PlanePart {
    uint32_t left = 0;
    uint32_t top = 0;
    uint32_t right = 0;
    uint32_t bottom = 0;

    /// What the planes have of it.
    PlanePart CutTo(const ByteRows& plane) const {
        return {left, top, std::min(right, plane.Width()), std::min(bottom, plane.Height())};
    }
};

/// Calls `run(from, to, count)` for each row of a part that both planes have.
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

/// Where changes are smaller than a step of a byte, some pixels take the step and some don't: this goes to
/// the new value before it becomes a byte. It leaves whole numbers alone.
inline float DitherAt(int64_t x, int64_t y) {
    return (float((193 * x + 145 * y) & 255) + 0.5f) / 256 - 0.5f;  // evenly spread in each row and column
}

}  // namespace sim
