#pragma once

#include <string>

#include "coders.h"

// Reference decoders for the clips whose encoders don't return reconstructed pictures. Each uses another
// library than the simulated decode engine.

std::vector<YuvPicture> DecodeMpeg2(Bytes stream);
std::vector<YuvPicture> DecodeMpeg4(Bytes stream);
std::vector<YuvPicture> DecodeAv1(const Bytes& packets);
std::vector<YuvPicture> DecodeVp9(const Bytes& packets);
std::vector<YuvPicture> DecodeJpeg(const Bytes& images);

/// Chooses the decoder by the clip's file extension; returns nothing if there is none for it.
std::vector<YuvPicture> Decode(const std::string& ending, const Bytes& stream);
