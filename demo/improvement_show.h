#pragma once

#include <span>

#include "bench/quality/photograph.h"
#include "page.h"

/// Degrades a film in ways that the library can correct, and adds pictures without and with each correction
/// to the page, with the settings that switch it on. Throws if a setting changes nothing.
void ShowImprovements(Page& page, std::span<const quality::Photograph> landscape);
