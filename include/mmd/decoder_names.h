#pragma once

#include <cstdint>

#include "mmd/guid.h"

namespace mmd {

/// Identifiers of the decoders that applications can ask for. On Direct3D 9, `GetCaps` lists those that a GPU
/// has, on Direct3D 11 `GetDecoderProfile`. "Vendor" stands for further identifiers of the same decoders, for
/// applications that know this library.
namespace profile {

inline constexpr Guid kH264 = "1b81be68-a0c7-11d3-b984-00c04f2e73c5"_guid;
/// Each decoded picture is marked as such, so that its surface is shown as decoded video.
inline constexpr Guid kH264Vendor = "4245f676-2bbc-4166-a0bb-54e7b849c380"_guid;
/// Streams up to level 5.1, which are larger.
inline constexpr Guid kH264Level51 = "6719b6fb-5cad-4acb-b00a-f3bfdec38727"_guid;
/// Streams of several views (MVC). The parameters say which view a picture belongs to (`HostH264Views`).
inline constexpr Guid kH264View = "9901ccd3-ca12-4b7e-867a-e2223d9255c3"_guid;
inline constexpr Guid kH264StereoProgressive = "d79be8da-0cf1-4c81-b82a-69a4e236f43d"_guid;
inline constexpr Guid kH264Stereo = "f9aaccbb-c2b6-4cfc-8779-5707b1760552"_guid;

inline constexpr Guid kHevc = "5b11d51b-2f4c-4452-bcc3-09f2a1160cc0"_guid;
inline constexpr Guid kHevcVendor1 = "ea72396a-67ec-4781-bede-56f498f04ef2"_guid;
inline constexpr Guid kHevcVendor2 = "c152ca8f-738c-461b-ad89-fc292cf8f162"_guid;
inline constexpr Guid kHevcVendor3 = "514a356c-7027-4aff-8a60-afd2c1f672f1"_guid;
inline constexpr Guid kHevcMain10 = "107af0e0-ef1a-4d19-aba8-67a163073d13"_guid;
inline constexpr Guid kHevcMain10Vendor1 = "65d1fa41-58af-453a-9cab-5d981156da9f"_guid;
inline constexpr Guid kHevcMain10Vendor2 = "2db154b6-dbb2-4079-a3ff-60d7a898a6ab"_guid;
inline constexpr Guid kHevcMain10Vendor3 = "c74a3fd0-d713-4581-a02e-8edfb112ace3"_guid;

inline constexpr Guid kVp9 = "463707f8-a1d0-4585-876d-83aa6d60b89e"_guid;
inline constexpr Guid kVp9Profile2 = "a4c749ef-6ecf-48aa-8448-50a7a1165ff7"_guid;  ///< ten bits
inline constexpr Guid kAv1 = "b8be4ccb-cf53-46ba-8d59-d6b8a6da5d2a"_guid;
inline constexpr Guid kMotionJpeg = "d1c20509-ae7b-4e72-ae3b-49f88d58992f"_guid;

inline constexpr Guid kMpeg2 = "ee27417f-5e28-4e65-beea-1d26b508adc9"_guid;
inline constexpr Guid kMpeg2And1 = "86695f12-340e-4f04-9fd3-9253dd327460"_guid;
inline constexpr Guid kMpeg2StandardDefinition = "bb0796ae-2ed4-468d-a182-38f2ceadecf8"_guid;
inline constexpr Guid kMpeg4 = "ed418a9f-010d-4eda-9ae3-9a65358d8d2e"_guid;
inline constexpr Guid kMpeg4Vendor = "7c74adc6-e2ba-4ade-86de-30beabb40cc1"_guid;
inline constexpr Guid kVc1 = "1b81bea3-a0c7-11d3-b984-00c04f2e73c5"_guid;
inline constexpr Guid kVc1Vendor = "ca15d19a-2b48-43d6-979e-7a6e9c802ff8"_guid;

// For these, the application parses the stream and sends macroblocks.
inline constexpr Guid kMpeg2Idct = "bf22ad00-03ea-4690-8077-473346209b7e"_guid;
inline constexpr Guid kVc1Idct = "1b81bea2-a0c7-11d3-b984-00c04f2e73c5"_guid;
inline constexpr Guid kWmv9Idct = "1b81be94-a0c7-11d3-b984-00c04f2e73c5"_guid;

// Listed, because applications look for them, but nothing can be decoded with them.
inline constexpr Guid kPrivate6 = "9e5a0dca-2b9c-414e-93fb-d2cfae7e8e63"_guid;
inline constexpr Guid kPrivate8 = "103473e4-10ea-11df-9a92-2ba055d89593"_guid;
inline constexpr Guid kPrivate14 = "c58b9a06-7e89-11e1-bb00-70b34824019b"_guid;
inline constexpr Guid kPrivate18 = "5ef7d40d-5b96-49e7-b419-23342094a4cf"_guid;

}  // namespace profile

/// What a decoder's input buffer holds. On Direct3D 9 these are surface formats: the application makes a
/// surface of each format that the decoder asks for, and the library tells by the format what a buffer holds.
/// Direct3D 11 counts the same kinds from 1 on.
enum class HostDecodeBuffer : uint32_t {
    Parameters = 150,    ///< picture parameters: a record of the codec, such as `HostH264Parameters`
    Macroblocks = 151,   ///< macroblock control, of applications that parse the stream
    Residual = 152,      ///< their coefficients
    Deblocking = 153,    ///< strengths of the deblocking filter
    Matrices = 154,      ///< inverse-quantisation matrices
    SliceControl = 155,  ///< where the bitstream's slices or tiles begin
    Bitstream = 156,     ///< slices as the stream has them
    MotionVectors = 157,
    FilmGrain = 158,
};

/// The function of a decoder that reports on its last pictures (`HostDecodeExtension::function`). It fills
/// the output with records of the codec, such as `HostH264Status`, the newest picture first.
inline constexpr uint32_t kReportStatus = 7;

}  // namespace mmd
