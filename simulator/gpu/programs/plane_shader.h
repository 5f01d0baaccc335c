#pragma once

#include <bit>
#include <cstdint>
#include <span>

#include "programs/plane_part.h"
#include "simulator/gpu/programs/byte_rows.h"
#include "simulator/gpu/shading/shader_arguments.h"

namespace sim {

/// What compute shaders get that work on a part of a plane. Their buffers have slots from 12 on.
class PlaneArguments : public ShaderArguments {
public:
    explicit PlaneArguments(const Dispatch& dispatch)
        : ShaderArguments(dispatch.bindings), dispatch_(dispatch) {
        struct Rows {
            std::array<float, 4> row[programs::kOwnNumbers];
        } rows;
        for (uint32_t i = 0; i < programs::kOwnNumbers; ++i) rows.row[i] = Constant(i, 1);
        part = std::bit_cast<programs::PlanePart>(rows);
    }

    /// The shader's own numbers, four in a register.
    float Number(uint32_t index) const { return Constant(programs::kOwnNumbers + index / 4, 1)[index % 4]; }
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
    /// Reports a gap when the threads leave out some of the part.
    bool Reach(uint32_t bytesPerThread, uint32_t rowsPerThread) const {
        if (!AreValid()) return false;
        const auto& [width, height, depth] = dispatch_.block.globalSize;
        if (uint64_t{width} * bytesPerThread >= part.Width() &&
            uint64_t{height} * rowsPerThread >= part.Height())
            return true;
        dispatch_.work.Report(FaultKind::BadArgument, width, "the threads don't reach ", part.Width(), " by ",
                              part.Height());
        return false;
    }

    programs::PlanePart part;

private:
    const Dispatch& dispatch_;
};

/// Calls `run(from, to, count)` for each row of a part that both planes have.
template <typename Run>
void ForEachPartRow(const programs::PlanePart& part, const ByteRows& source, const ByteRows& target,
                    Run run) {
    if (part.left >= source.Width() || part.toLeft >= target.Width()) return;
    const uint32_t count = std::min({part.Width(), source.Width() - part.left, target.Width() - part.toLeft});
    ForEachBand(part.Height(), count, [&](uint32_t first, uint32_t last) {
        for (uint32_t y = first; y < last; ++y)
            if (source.Has(part.top + y) && target.Has(part.toTop + y))
                run(source[part.top + y] + part.left, target[part.toTop + y] + part.toLeft, count);
    });
}

inline uint8_t ToByte(float value) { return uint8_t(std::clamp(value, 0.0f, 255.0f) + 0.5f); }

}  // namespace sim
