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

/// Bytes of a channel, and of an element: in video formats one of luma or packed pixels. 0 for unknown types.
uint32_t ChannelTypeSize(ChannelType type);
uint32_t ImageElementSize(const ImageFormat& format);

/// A format in which an application may create images, and the format of the surface behind them.
struct SupportedFormat {
    ImageFormat format;
    SurfaceFormat surface{};
};
std::span<const SupportedFormat> SupportedFormats();

/// How GPU programs read the elements of an image.
struct ElementView {
    HwFormat format = HwFormat::None;
    NumberKind number{};
    ComponentSelects selects{};
};
/// Nothing for formats that programs can't read.
std::optional<ElementView> FindElementView(const ImageFormat& format);

/// Whether the elements of a plane can have their channels in this order.
bool IsOrderOf(HwFormat format, ChannelOrder order);
/// The order that the channels of such a plane usually have.
std::optional<ChannelOrder> FindUsualChannelOrder(HwFormat format);

}  // namespace mmd::compute
