#pragma once

#include <filesystem>

/// Writes a picture before and after each feature that changes contrast or colours, or removes what
/// compression has done.
void ShowEnhancement(const std::filesystem::path& folder);
