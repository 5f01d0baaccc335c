#pragma once

#include <span>

#include "bench/quality/photograph.h"
#include "page.h"

/// What only moving films show: fields become frames, and a shaking camera comes to rest.
void ShowMotion(Page& page, std::span<const quality::Photograph> landscape);
