#pragma once

#include <span>

#include "page.h"
#include "simulator/player/frame.h"

/// An application encodes the film with each encoder, and the library decodes the streams again. Throws when
/// it refuses or other pictures come out.
void ShowEncoders(Page& page, std::span<const sim::Frame> film);
