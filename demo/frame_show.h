#pragma once

#include <span>

#include "page.h"
#include "simulator/player/frame.h"

/// A Direct3D 11 application has frames composed: of several streams, and of a film with bright light.
void ShowFrames(Page& page, std::span<const sim::Frame> film, const sim::Frame& landscape);

/// It shows a film at twice its rate.
void ShowSmoothness(Page& page, std::span<const sim::Frame> film);
