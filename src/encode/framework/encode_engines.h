#pragma once

#include <cstdint>

#include "module/gpu_job_context.h"

namespace mmd {

// The engines that encode, among the kinds that have no name of their own.

inline constexpr EngineKind kFirstEncodeEngine{4};
inline constexpr EngineKind kFastFirstEncodeEngine{5};   ///< the same for pictures that can't wait
inline constexpr EngineKind kOldDisplayEncodeEngine{6};  ///< the same for what displays show
inline constexpr EngineKind kDisplayEncodeEngine{9};     ///< also takes messages that applications write
inline constexpr EngineKind kEncodingDecodeEngine{12};   ///< the first of two
inline constexpr EngineKind kNewEncodeEngine{14};        ///< the first of three
inline constexpr EngineKind kSimpleEncodeEngine{17};
inline constexpr EngineKind kRegisterEngine{20};        ///< applications drive it register by register
inline constexpr EngineKind kOtherNewEncodeEngine{21};  ///< the first of three beside the new ones

/// The engine that lies so many places behind another one.
constexpr EngineKind EngineBehind(EngineKind first, uint32_t places) {
    return static_cast<EngineKind>(static_cast<uint32_t>(first) + places);
}

}  // namespace mmd
