#pragma once

#include <cstddef>

#include "canvas.h"

// Copy pictures from and to the buffers of codec libraries, whose samples are bytes or, with `isWide`, 16-bit
// words.

std::vector<uint16_t> ReadPlane(const void* plane, ptrdiff_t stride, int width, int height,
                                bool isWide = false);
void WritePlane(const std::vector<uint16_t>& samples, int width, void* plane, ptrdiff_t stride,
                bool isWide = false);

/// Reads all three planes of a picture whose width and height are already set.
template <typename Planes, typename Strides>
void ReadPlanes(YuvPicture& picture, const Planes& planes, const Strides& strides, bool isWide = false) {
    const int width = picture.chromaWidth, height = picture.chromaHeight;
    picture.y = ReadPlane(planes[0], strides[0], picture.width, picture.height, isWide);
    picture.u = ReadPlane(planes[1], strides[1], width, height, isWide);
    picture.v = ReadPlane(planes[2], strides[2], width, height, isWide);
}
template <typename Planes, typename Strides>
void WritePlanes(const YuvPicture& picture, const Planes& planes, const Strides& strides,
                 bool isWide = false) {
    WritePlane(picture.y, picture.width, planes[0], strides[0], isWide);
    WritePlane(picture.u, picture.chromaWidth, planes[1], strides[1], isWide);
    WritePlane(picture.v, picture.chromaWidth, planes[2], strides[2], isWide);
}
