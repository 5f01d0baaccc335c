#pragma once

#include "bench/quality/photograph.h"

/// A village in summer: smooth sky, fine grain in all directions, strong colours, a face and a text. Films of
/// it show what becomes better.
quality::Photograph DrawLandscape();
