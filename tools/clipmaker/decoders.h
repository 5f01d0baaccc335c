#pragma once

#include <string>

#include "coders.h"

// Other decoders than those behind the simulated engines, for coders that don't tell how their pictures look
// in the end.

std::vector<YuvPicture> DecodeMpeg2(Bytes stream);
std::vector<YuvPicture> DecodeMpeg4(Bytes stream);
std::vector<YuvPicture> DecodeAv1(const Bytes& packets);
std::vector<YuvPicture> DecodeVp9(const Bytes& packets);
std::vector<YuvPicture> DecodeJpeg(const Bytes& images);

/// By a clip's ending. Nothing where there is no decoder.
std::vector<YuvPicture> Decode(const std::string& ending, const Bytes& stream);
