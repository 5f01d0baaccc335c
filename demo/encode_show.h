#pragma once

#include <span>

#include "page.h"
#include "simulator/player/frame.h"

/// Encodes `film` with each of the library's encoders, decodes the streams again, and adds the result to the
/// page. Throws if the library refuses, or if the decoded pictures differ from the film.
void ShowEncoders(Page& page, std::span<const sim::Frame> film);
