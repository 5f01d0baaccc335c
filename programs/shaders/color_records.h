#pragma once

#include "programs/shaders/constants.h"

// Of the shaders that find skin tones and change colours (programs/color_model.h). Columns count 32-bit
// values, rows those of chroma.
namespace programs::records {

/// The area that a shader works on. The last column and row belong to it.
struct ColumnsAndRows {
    Whole firstColumn{};
    Whole lastColumn{};
    Whole firstRow{};
    Whole lastRow{};
};

/// Makes histograms of hue and saturation.
struct CountColors {
    Unread<1> unread{};
    PictureSize chroma{};
    PictureSize luma{};
    ColumnsAndRows part{};
};

/// Adds up the histograms of all groups.
struct PackColorCounts {
    Unread<2> unread{};
    Whole scale{};  ///< by which counts are divided
};

/// Adapts the `ColorModel` to the picture.
struct LearnSkin {
    Unread<4> unread{};
    Whole scale{};  ///< as in `PackColorCounts`
};

/// Makes the table of skin tones from the model.
struct FindSkinColors {
    Unread<2> unread{};
    Whole scale{};    ///< as in `PackColorCounts`
    Whole pitch{};    ///< of the table
    Real strength{};  ///< how much skin moves to a natural hue
};

/// Changes colours by the tables.
struct ChangeColors {
    Unread<7> unread{};
    PictureSize chroma{};
    PictureSize luma{};
    Whole knowsSkin{};       ///< 1: the table of skin tones is valid
    Whole usesTables{};      ///< 1: hues and saturation change
    Whole stretchesWhite{};  ///< 1: whites get bluer
    Whole chromaPitch{};     ///< of the target
    Whole lumaPitch{};
    ColumnsAndRows part{};
};

/// Converts packed pictures. The planes of the result follow each other in one buffer.
struct Yuy2ToNv12 {
    Whole sourcePitch{};  ///< in elements of 16 bytes
    uint32_t pitch = 0;   ///< in words, as are the next
    uint32_t chromaStart = 0;
    uint32_t width = 0;  ///< in pixels
    uint32_t height = 0;
};

/// Moves colours back that bleed over the edges of things.
struct CorrectChroma {
    Unread<5> unread{};
    Whole pitch{};  ///< in bytes
    Whole columns{};
    Whole rows{};
    Whole level{};
};

}  // namespace programs::records
