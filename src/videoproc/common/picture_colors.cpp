#include "videoproc/common/picture_colors.h"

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
    switch (matrix) {
        case Matrix::Bt601:
            return isStudio ? Bt601ToStudioRgb : Bt601ToRgb;
        case Matrix::Bt709:
            return isStudio ? Bt709ToStudioRgb : Bt709ToRgb;
        case Matrix::FullBt601:
            return isStudio ? FullBt601ToStudioRgb : FullBt601ToRgb;
        case Matrix::FullBt709:
            return isStudio ? FullBt709ToStudioRgb : FullBt709ToRgb;
        case Matrix::Bt2020:
            return isStudio ? Bt2020ToRgb : FullBt2020ToRgb;
    }
    return Bt709ToRgb;
}

bool PictureColors::HasFullYuv() const {
    return matrix == Matrix::FullBt601 || matrix == Matrix::FullBt709 ||
           (IsBt2020() && !isStudio);
}

/// For BT.2020, `isStudio` is the range of the YUV, and stays.
PictureColors PictureColors::InRange(bool wantsStudio) const {
    PictureColors shown = *this;
    if (!IsBt2020()) shown.isStudio = wantsStudio;
    return shown;
}

Colorimetry PictureColors::ToColorimetry() const {
    // Applications don't name the gamut, but it goes with the matrix. BT.601 and BT.709 hardly differ.
    return {.curve = curve, .gamut = IsBt2020() ? Gamut::Bt2020 : Gamut::Bt709};
}

}  // namespace mmd
