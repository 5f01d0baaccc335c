#pragma once

#include <vector>

#include "page.h"
#include "simulator/player/frame.h"

/// Decodes a clip of each codec, adds pictures of them to the page, and returns the pictures of the first
/// clip. Throws if the library can't decode one, or if Direct3D 11 gives other pictures than Direct3D 9.
std::vector<sim::Frame> ShowFilms(Page& page);
