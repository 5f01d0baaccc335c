#pragma once

#include <cstddef>

#include "canvas.h"

// Pictures in the memory of codec libraries. Samples are bytes there, or words (`isWide`).

std::vector<uint16_t> ReadPlane(const void* plane, ptrdiff_t stride, int width, int height,
                                bool isWide = false);
void WritePlane(const std::vector<uint16_t>& samples, int width, void* plane, ptrdiff_t stride,
                bool isWide = false);

/// Reads the samples of a picture whose sizes are known.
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
