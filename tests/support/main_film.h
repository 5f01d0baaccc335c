#pragma once

#include "simulator/player/clip.h"

/// The film that applications play where any will do.
inline const sim::Clip& MainFilm() {
    static const sim::Clip film = sim::OpenClip("h264_main.h264");
    return film;
}
