/*
 * Maps a file ending, with its dot, to a decode function and runs it on the stream; an unknown
 * ending gives an empty list.
 */
#include "decoders.h"

std::vector<YuvPicture> Decode(const std::string& ending, const Bytes& stream) {
    // These two decoders take their stream by value, so lambdas adapt them; the unary plus makes
    // them function pointers, giving all branches one type.
    const auto decode = ending == ".m2v"     ? +[](const Bytes& film) { return DecodeMpeg2(film); }
                        : ending == ".m4v"   ? +[](const Bytes& film) { return DecodeMpeg4(film); }
                        : ending == ".av1"   ? DecodeAv1
                        : ending == ".vp9"   ? DecodeVp9
                        : ending == ".mjpeg" ? DecodeJpeg
                                             : nullptr;
    return decode ? decode(stream) : std::vector<YuvPicture>{};
}
