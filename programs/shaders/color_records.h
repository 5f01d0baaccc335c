#pragma once

#include "programs/shaders/constants.h"

// Columns are words of four bytes, and rows those of chroma.
namespace programs::records {

/// What a shader works on, with its last column and row.
struct ColumnsAndRows {
    Whole firstColumn{};
    Whole lastColumn{};
    Whole firstRow{};
    Whole lastRow{};
};

struct CountColors {
    Unread<1> unread{};
    PictureSize chroma{};
    PictureSize luma{};
    ColumnsAndRows part{};
};

struct PackColorCounts {
    Unread<2> unread{};
    Whole scale{};  ///< by which counts are divided
};

struct LearnSkin {
    Unread<4> unread{};
    Whole scale{};
};

struct FindSkinColors {
    Unread<2> unread{};
    Whole scale{};
    Whole pitch{};  ///< of the table
    Real strength{};
};

struct ChangeColors {
    Unread<7> unread{};
    PictureSize chroma{};
    PictureSize luma{};
    Whole knowsSkin{};
    Whole usesTables{};
    Whole stretchesWhite{};
    Whole chromaPitch{};  ///< of the target
    Whole lumaPitch{};
    ColumnsAndRows part{};
};

/// Of packed pixels, whose planes lie behind each other then.
struct Yuy2ToNv12 {
    Whole sourcePitch{};  ///< in elements of 16 bytes
    uint32_t pitch = 0;   ///< in words, as are the next
    uint32_t chromaStart = 0;
    uint32_t width = 0;  ///< in pixels
    uint32_t height = 0;
};

struct CorrectChroma {
    Unread<5> unread{};
    Whole pitch{};  ///< in bytes
    Whole columns{};
    Whole rows{};
    Whole level{};
};

}  // namespace programs::records
