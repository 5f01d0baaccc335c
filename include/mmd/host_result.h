#pragma once

#include <cstdint>

// What the library's entries return to the host: HRESULT codes that Direct3D applications know. An entry that
// fails has changed nothing that the host must undo.

namespace mmd::host_result {

inline constexpr uint32_t kOk = 0;  ///< The call is done.
/// The library has no such device, function or query.
inline constexpr uint32_t kNotImplemented = 0x80004001;
/// The GPU or the library can't do it, or the device is gone.
inline constexpr uint32_t kFailed = 0x80004005;
/// The call makes no sense at this moment: there is no decoder, or a record lacks something that it needs.
inline constexpr uint32_t kUnexpected = 0x8000FFFF;
/// There is no memory, or the library has no surface for a resource that the call names. On Direct3D 9 also
/// the answer to data that a decoder can't take, such as an image in a format that the engine doesn't know,
/// or a slice that claims more bytes than its buffer has.
inline constexpr uint32_t kOutOfMemory = 0x8007000E;
/// An argument is null, or has a value that the library doesn't know.
inline constexpr uint32_t kInvalidArgument = 0x80070057;
/// `GetCaps` can't answer, or the application ends a picture that it hasn't begun.
inline constexpr uint32_t kInvalidCall = 0x8876086C;
/// There are no status reports on decoded pictures, or none yet.
inline constexpr uint32_t kNotAvailable = 0x8876086A;
/// Answer to the end of a picture that couldn't be decoded. The decoder is idle all the same: the application
/// may begin the next picture, or send all of this one again.
inline constexpr uint32_t kStillDrawing = 0x8876086D;

}  // namespace mmd::host_result
