#pragma once

#include "page.h"
#include "simulator/player/frame.h"

/// Shows `picture` on an overlay of the display, and moves it. Throws if the library refuses.
void ShowOverlay(Page& page, const sim::Frame& picture);
