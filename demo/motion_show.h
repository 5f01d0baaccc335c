#pragma once

#include <span>

#include "bench/quality/photograph.h"
#include "page.h"

/// Shows what only moving video can show: deinterlacing, removal of pulldown, and stabilisation.
void ShowMotion(Page& page, std::span<const quality::Photograph> landscape);
