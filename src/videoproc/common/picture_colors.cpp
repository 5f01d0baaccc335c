#include "videoproc/common/picture_colors.h"

#include <array>

#include "gpu/video_surface.h"

namespace mmd {

bool Colorimetry::IsLike(const Colorimetry& other) const {
    const bool isKnown = gamut != Gamut::Unknown && other.gamut != Gamut::Unknown;
    return curve == other.curve && (gamut == other.gamut || !isKnown);
}

PictureColors PictureColors::UsualFor(const VideoSurface& picture) {
    const bool isBt601 = picture.Coding().matrix == SampleCoding::Matrix::Bt601;
    return {.matrix = isBt601 ? Matrix::Bt601 : Matrix::Bt709};
}

ColorConversion PictureColors::ToRgb() const {
    using enum ColorConversion;
    // By `Matrix`. The second conversion of each pair is for `isStudio`.
    constexpr std::array<std::array<ColorConversion, 2>, 5> kConversions{{
        {Bt601ToRgb, Bt601ToStudioRgb},
        {Bt709ToRgb, Bt709ToStudioRgb},
        {FullBt601ToRgb, FullBt601ToStudioRgb},
        {FullBt2020ToRgb, Bt2020ToRgb},  // here, `isStudio` is the range of the YUV, and RGB has full range
        {FullBt709ToRgb, FullBt709ToStudioRgb},
    }};
    return kConversions[static_cast<size_t>(matrix)][isStudio ? 1 : 0];
}

bool PictureColors::HasFullYuv() const {
    return matrix == Matrix::FullBt601 || matrix == Matrix::FullBt709 || (IsBt2020() && !isStudio);
}

PictureColors PictureColors::InRange(bool wantsStudio) const {
    PictureColors shown = *this;
    if (!IsBt2020()) shown.isStudio = wantsStudio;  // else it is the range of the YUV, and stays
    return shown;
}

Colorimetry PictureColors::ToColorimetry() const {
    // Applications don't name the gamut, but it goes with the matrix. BT.601 and BT.709 hardly differ.
    return {.curve = curve, .gamut = IsBt2020() ? Gamut::Bt2020 : Gamut::Bt709};
}

}  // namespace mmd
