#pragma once

#include "simulator/player/clip.h"

/// The video that applications play where any will do.
inline const sim::Clip& MainClip() {
    static const sim::Clip film = sim::OpenClip("h264_main.h264");
    return film;
}
/// A camera's video, each picture coded on its own (Motion JPEG), in 4:2:0.
inline const sim::Clip& JpegClip420() {
    static const sim::Clip film = sim::OpenClip("jpeg_420.mjpeg");
    return film;
}
/// The same video in 4:2:2, with as many lines of chroma as of luma.
inline const sim::Clip& JpegClip422() {
    static const sim::Clip film = sim::OpenClip("jpeg_422.mjpeg");
    return film;
}
