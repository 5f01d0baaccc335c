#pragma once

#include "mmd/guid.h"

// Identifiers of devices that take commands. Applications that know this library reach parts of it that
// Direct3D has no calls for. On Direct3D 9 they make and call such a device like a video processor
// (`DeviceEntry::CreateExtensionDevice`), on Direct3D 11 like a decoder (`DxxFunctionTable::CreateDecoder`).
// The host passes the commands on without looking at them.

namespace mmd::private_device {

/// H.264 and HEVC encoders: encoder_records.h. The width of the video is the number of an `EncoderInterface`.
inline constexpr Guid kEncoders = "84ad67f6-4c21-419a-9f0b-24f0578906c1"_guid;
/// Direct3D 11 only: as `kEncoders` with `EncoderInterface::Libraries`, whatever the width is.
inline constexpr Guid kEncoderLibraries = "725ad240-786c-471e-ad3c-38f739936517"_guid;
/// The compute runtime: compute_records.h.
inline constexpr Guid kCompute = "95664ff5-9e03-4c74-bb4f-9178d6035e58"_guid;
/// Single steps of video processing, for tools: video_jobs.h.
inline constexpr Guid kShaderTests = "603a4756-a864-4f91-bb62-2c935b7a1391"_guid;

// Direct3D 9 only.

/// Composes several videos and graphics into a frame: composition_records.h.
inline constexpr Guid kComposition = "6cc2f32e-64bc-472a-b127-18ecace94284"_guid;
/// Steps for applications that stabilise videos themselves: steadying_records.h.
inline constexpr Guid kStabilization = "d9f7a56c-32dd-4314-ac5a-7900b5515b8e"_guid;
/// Tells programs that transcode which videos the GPU decodes for them: encode_support.h.
inline constexpr Guid kEncodeSupport = "0d71bd16-85ad-4240-9214-6d7639122c0c"_guid;
/// Tells which features would run on a computer that a program describes: system_description.h.
inline constexpr Guid kCapabilityReport = "4cadc0e6-ed7b-44b8-ae66-79ef0cd99ec8"_guid;

/// Lets programs choose which features run: capability_provider.h. On Direct3D 11 a video processor takes
/// these commands (`DxxFunctionTable::SetOutputExtension`).
inline constexpr Guid kCapabilityProvider = "ef00f9ac-1c38-4a82-b5f9-ac2079b12c6f"_guid;

}  // namespace mmd::private_device
