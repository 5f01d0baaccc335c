#pragma once

#include <cstdint>

// What entries answer. An entry that fails has changed nothing that the host must undo.

namespace mmd::host_result {

inline constexpr uint32_t kOk = 0;
/// There is no such device, function or question.
inline constexpr uint32_t kNotImplemented = 0x80004001;
/// The GPU or the library can't do it, or the device is gone.
inline constexpr uint32_t kFailed = 0x80004005;
/// The call makes no sense: there is no decoder, or a record lacks something.
inline constexpr uint32_t kUnexpected = 0x8000FFFF;
/// There is no memory, or no surface of the library's behind one that the call names. With Direct3D 9 also
/// the answer to data that a decoder can't take, such as an image of a kind that the engine doesn't know, or
/// a slice that claims more bytes than its buffer has.
inline constexpr uint32_t kOutOfMemory = 0x8007000E;
inline constexpr uint32_t kInvalidArgument = 0x80070057;
/// `GetCaps` can't answer, or a picture ends that never began.
inline constexpr uint32_t kInvalidCall = 0x8876086C;
/// There are no reports on pictures, or none yet.
inline constexpr uint32_t kNotAvailable = 0x8876086A;
/// The end of a picture that couldn't be decoded. Nothing is under way: the next picture may begin, and the
/// same one can only be sent again as a whole.
inline constexpr uint32_t kStillDrawing = 0x8876086D;

}  // namespace mmd::host_result
