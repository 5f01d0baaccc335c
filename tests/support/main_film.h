#pragma once

#include "simulator/player/clip.h"

/// The film that applications play where any will do.
inline const sim::Clip& MainFilm() {
    static const sim::Clip film = sim::OpenClip("h264_main.h264");
    return film;
}
/// Those of a camera, each coded on its own.
inline const sim::Clip& Photographs() {
    static const sim::Clip film = sim::OpenClip("jpeg_420.mjpeg");
    return film;
}
/// The same with as many lines of chroma as of luma.
inline const sim::Clip& TallPhotographs() {
    static const sim::Clip film = sim::OpenClip("jpeg_422.mjpeg");
    return film;
}
