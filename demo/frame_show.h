#pragma once

#include <span>

#include "page.h"
#include "simulator/player/frame.h"

/// Has a Direct3D 11 video processor compose a frame of several streams, and convert HDR video for an SDR
/// display.
void ShowFrames(Page& page, std::span<const sim::Frame> film, const sim::Frame& landscape);

/// Plays `film` at twice its frame rate, without and with interpolated frames.
void ShowSmoothness(Page& page, std::span<const sim::Frame> film);
