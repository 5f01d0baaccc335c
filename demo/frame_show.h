#pragma once

#include <filesystem>
#include <vector>

#include "simulator/host/dx11_device.h"
#include "simulator/player/frame.h"

/// Films, a plane and a subtitle come together in one frame. Writes it as a picture.
void ShowComposition(sim::Dx11Device& device, const std::vector<sim::Frame>& film,
                     const std::filesystem::path& folder);

/// Light up to 4,000 nits on a plain display: fitted to the stream's brightest light, or taken for granted.
void ShowBrightLight(sim::Dx11Device& device, const std::filesystem::path& folder);

/// The film at twice its rate, with new pictures between its own.
void ShowSmoothFilm(sim::Dx11Device& device, const std::vector<sim::Frame>& film,
                    const std::filesystem::path& folder);
