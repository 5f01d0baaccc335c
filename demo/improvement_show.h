#pragma once

#include <span>

#include "bench/quality/photograph.h"
#include "page.h"

/// Films get worse in a way that the library can mend. Each is shown without and with the settings that do
/// it. Throws when they do nothing.
void ShowImprovements(Page& page, std::span<const quality::Photograph> landscape);
