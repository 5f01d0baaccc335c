#pragma once

#include "page.h"
#include "simulator/player/frame.h"

/// An application shows a picture on an overlay of the display and moves it. Throws when the library refuses.
void ShowOverlay(Page& page, const sim::Frame& picture);
