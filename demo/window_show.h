#pragma once

#include <span>

#include "page.h"
#include "simulator/player/frame.h"

/// A Direct3D 9 media player shows a film in its window, under a subtitle and once with other colours.
void ShowWindow(Page& page, const sim::Frame& landscape);
