#pragma once

#include <cstdint>

#include "services/status.h"

namespace mmd {

/// What entries answer the hosts.
namespace host_result {
inline constexpr uint32_t kOk = 0;
inline constexpr uint32_t kNotImplemented = 0x80004001;
inline constexpr uint32_t kFailed = 0x80004005;
inline constexpr uint32_t kUnexpected = 0x8000FFFF;
inline constexpr uint32_t kOutOfMemory = 0x8007000E;
inline constexpr uint32_t kInvalidArgument = 0x80070057;
inline constexpr uint32_t kNotAvailable = 0x8876086A;
inline constexpr uint32_t kStillDrawing = 0x8876086D;

constexpr uint32_t From(Status status, uint32_t failure) { return status == Status::Ok ? kOk : failure; }
}  // namespace host_result

}  // namespace mmd
