#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "gpu/plane_descriptors.h"
#include "gpu/surface_format.h"
#include "mmd/compute_records.h"

namespace mmd::compute {

using ChannelOrder = ComputeChannelOrder;
using ChannelType = ComputeChannelType;
using ImageFormat = ComputeImageFormat;

/// Bytes; 0 for what is no format. Of the video surfaces: one element of luma, or of packed pixels.
uint32_t ChannelTypeSize(ChannelType type);
uint32_t ImageElementSize(const ImageFormat& format);

/// A format in which an application may create images, and the surface behind them.
struct SupportedFormat {
    ImageFormat format;
    SurfaceFormat surface{};
};
std::span<const SupportedFormat> SupportedFormats();

/// How the GPU's programs read such elements. Empty for formats that they can't read.
struct ElementView {
    HwFormat format = HwFormat::None;
    NumberKind number{};
    ComponentSelects selects{};
};
std::optional<ElementView> FindElementView(const ImageFormat& format);

/// Whether a plane's elements can have their channels in this order, and which one is usual.
bool IsOrderOf(HwFormat format, ChannelOrder order);
std::optional<ChannelOrder> FindUsualOrder(HwFormat format);

}  // namespace mmd::compute
