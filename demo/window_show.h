#pragma once

#include <span>

#include "page.h"
#include "simulator/player/frame.h"

/// Shows a film in the window of a Direct3D 9 media player, with a subtitle, and again with changed colours.
void ShowWindow(Page& page, const sim::Frame& landscape);
