#pragma once

#include <vector>

#include "page.h"
#include "simulator/player/frame.h"

/// Films of all codecs are decoded. Returns the first one. Throws when the library can't do it, or shows
/// other pictures through Direct3D 11.
std::vector<sim::Frame> ShowFilms(Page& page);
