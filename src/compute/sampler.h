#pragma once

#include <cstdint>

#include "compute/context.h"

namespace mmd::compute {

/// How a kernel reads an image between and outside its pixels. Modes have the numbers that applications use.
class Sampler final : public Object {
public:
    struct Modes {
        uint32_t normalized = 0;  ///< coordinates go from 0 to 1, not by pixels
        uint32_t addressing = 0;  ///< what lies outside the image: kClampToEdge to kMirroredRepeat
        uint32_t filter = 0;      ///< kNearest or kLinear
    };
    static constexpr uint32_t kClampToEdge = 0x1131;
    static constexpr uint32_t kClamp = 0x1132;
    static constexpr uint32_t kRepeat = 0x1133;
    static constexpr uint32_t kMirroredRepeat = 0x1134;
    static constexpr uint32_t kNearest = 0x1140;
    static constexpr uint32_t kLinear = 0x1141;

    Sampler(Context& context, const Modes& modes) : Object(&context), context_(context), modes_(modes) {}

    Context& GetContext() const { return context_; }
    const Modes& GetModes() const { return modes_; }
    /// What the argument block has: 4 (clamp to edge, the only mode that applications can choose) with 0x10
    /// for the nearest pixel, or 0x20 for linear filtering.
    uint32_t GetArgumentValue() const { return modes_.filter == kLinear ? 0x24 : 0x14; }

private:
    ~Sampler() override = default;

    Context& context_;
    const Modes modes_;
};

}  // namespace mmd::compute
