#pragma once

#include "bench/quality/photograph.h"

/// Draws a village in summer. It has smooth sky, fine grain in all directions, strong colours, a face and a
/// text, so that each improvement of a film shows somewhere.
quality::Photograph DrawLandscape();
