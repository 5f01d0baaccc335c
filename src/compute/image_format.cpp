#include "compute/image_format.h"

#include <algorithm>
#include <array>

namespace mmd::compute {
namespace {

using Order = ChannelOrder;
using Type = ChannelType;

struct TypeOnSurface {
    Type type;
    SurfaceFormat surface;
};

// For each order of channels, the types that they may have, and a surface format with elements of that size.
// It may have another type (float formats hold integers, too), as kernels read in the image's format.
constexpr TypeOnSurface kNv12[] = {{Type::UnsignedInt8, SurfaceFormat::NV12},
                                   {Type::UnormInt8, SurfaceFormat::NV12}};
constexpr TypeOnSurface kP010[] = {{Type::UnsignedInt16, SurfaceFormat::P010},
                                   {Type::UnormInt16, SurfaceFormat::P010}};
constexpr TypeOnSurface kYuy2[] = {{Type::UnsignedInt8, SurfaceFormat::YUY2},
                                   {Type::UnormInt8, SurfaceFormat::YUY2}};
constexpr TypeOnSurface kOneChannel[] = {
    {Type::UnormInt8, SurfaceFormat::X8},         {Type::SnormInt8, SurfaceFormat::X8},
    {Type::SignedInt8, SurfaceFormat::X8},        {Type::UnsignedInt8, SurfaceFormat::X8},
    {Type::UnormInt16, SurfaceFormat::XX88},      {Type::SnormInt16, SurfaceFormat::XX88},
    {Type::SignedInt16, SurfaceFormat::XX88},     {Type::UnsignedInt16, SurfaceFormat::XX88},
    {Type::SignedInt32, SurfaceFormat::XRGB8888}, {Type::UnsignedInt32, SurfaceFormat::XRGB8888},
    {Type::Float, SurfaceFormat::XRGB8888}};
constexpr TypeOnSurface kGrey[] = {{Type::UnormInt8, SurfaceFormat::X8},
                                   {Type::SnormInt8, SurfaceFormat::X8},
                                   {Type::UnormInt16, SurfaceFormat::XX88},
                                   {Type::SnormInt16, SurfaceFormat::XX88},
                                   {Type::Float, SurfaceFormat::XRGB8888}};
constexpr TypeOnSurface kTwoChannels[] = {
    {Type::UnormInt8, SurfaceFormat::XX88},       {Type::SnormInt8, SurfaceFormat::XX88},
    {Type::SignedInt8, SurfaceFormat::XX88},      {Type::UnsignedInt8, SurfaceFormat::XX88},
    {Type::UnormInt16, SurfaceFormat::XRGB8888},  {Type::SnormInt16, SurfaceFormat::XRGB8888},
    {Type::SignedInt16, SurfaceFormat::XRGB8888}, {Type::UnsignedInt16, SurfaceFormat::XRGB8888},
    {Type::SignedInt32, SurfaceFormat::R32G32},   {Type::UnsignedInt32, SurfaceFormat::R32G32},
    {Type::Float, SurfaceFormat::R32G32}};
constexpr TypeOnSurface kTenBits[] = {{Type::UnormInt101010, SurfaceFormat::RGB2101010}};
constexpr TypeOnSurface kRgba[] = {
    {Type::UnormInt8, SurfaceFormat::ABGR8888},        {Type::SnormInt8, SurfaceFormat::ABGR8888},
    {Type::SignedInt8, SurfaceFormat::ABGR8888},       {Type::UnsignedInt8, SurfaceFormat::ABGR8888},
    {Type::SignedInt32, SurfaceFormat::X32B32G32R32F}, {Type::UnsignedInt32, SurfaceFormat::X32B32G32R32F},
    {Type::Float, SurfaceFormat::X32B32G32R32F},       {Type::UnormInt16, SurfaceFormat::R16G16B16A16F},
    {Type::SignedInt16, SurfaceFormat::R16G16B16A16F}, {Type::UnsignedInt16, SurfaceFormat::R16G16B16A16F},
    {Type::SnormInt16, SurfaceFormat::R16G16B16A16F},  {Type::HalfFloat, SurfaceFormat::R16G16B16A16F}};
constexpr TypeOnSurface kBgra[] = {{Type::UnormInt8, SurfaceFormat::ARGB8888},
                                   {Type::SnormInt8, SurfaceFormat::ARGB8888},
                                   {Type::SignedInt8, SurfaceFormat::ARGB8888},
                                   {Type::UnsignedInt8, SurfaceFormat::ARGB8888}};

struct OrderRow {
    Order order;
    std::span<const TypeOnSurface> types;
};

constexpr OrderRow kOrders[] = {
    {Order::Nv12, kNv12},       {Order::P010, kP010},      {Order::Yuy2, kYuy2},
    {Order::R, kOneChannel},    {Order::Rx, kOneChannel},  {Order::A, kOneChannel},
    {Order::Intensity, kGrey},  {Order::Luminance, kGrey}, {Order::RG, kTwoChannels},
    {Order::RGx, kTwoChannels}, {Order::RA, kTwoChannels}, {Order::RGB, kTenBits},
    {Order::RGBx, kTenBits},    {Order::RGBA, kRgba},      {Order::BGRA, kBgra},
    {Order::ARGB, kBgra},
};

constexpr size_t CountFormats() {
    size_t count = 0;
    for (const OrderRow& row : kOrders) count += row.types.size();
    return count;
}

/// All formats of the table, one after the other.
constexpr auto kSupported = [] {
    std::array<SupportedFormat, CountFormats()> formats{};
    size_t next = 0;
    for (const OrderRow& row : kOrders)
        for (const TypeOnSurface& type : row.types) formats[next++] = {{row.order, type.type}, type.surface};
    return formats;
}();

// How elements of planes can be read: all combinations of these orders and types. The first order is usual.
constexpr Order kOneChannelOrders[] = {Order::R, Order::Rx, Order::A, Order::Intensity, Order::Luminance};
constexpr Order kOnlyR[] = {Order::R};
constexpr Order kTwoChannelOrders[] = {Order::RG, Order::RGx, Order::RA};
constexpr Order kOnlyRG[] = {Order::RG};
constexpr Order k565Orders[] = {Order::RGB, Order::RGBx};
constexpr Order k1555Orders[] = {Order::RGBx, Order::RGB};
constexpr Order k1010102Orders[] = {Order::RGBA, Order::RGBx, Order::RGB, Order::BGRA};
constexpr Order k8888Orders[] = {Order::RGBA, Order::ARGB, Order::BGRA, Order::Yuy2, Order::RGBx};
constexpr Order kFourWordOrders[] = {Order::RGBA, Order::BGRA};
constexpr Order kOnlyRGBA[] = {Order::RGBA};

constexpr Type kInt8[] = {Type::UnormInt8, Type::SnormInt8, Type::UnsignedInt8, Type::SignedInt8};
constexpr Type kInt16[] = {Type::UnormInt16, Type::SnormInt16, Type::UnsignedInt16, Type::SignedInt16};
constexpr Type kInt32[] = {Type::UnsignedInt32, Type::SignedInt32};
constexpr Type kFloat[] = {Type::Float};
constexpr Type kAny32[] = {Type::UnsignedInt32, Type::SignedInt32, Type::Float};
constexpr Type kHalf[] = {Type::HalfFloat};
constexpr Type k101010[] = {Type::UnormInt101010};

/// What the elements of a plane can be read as. The first row with both order and type counts.
struct ElementRow {
    HwFormat format;
    std::span<const Order> orders;
    std::span<const Type> types;  // none: kernels can't read such planes, but their order is known
};

constexpr ElementRow kElements[] = {
    {HwFormat::R8, kOneChannelOrders, kInt8},
    {HwFormat::R8G8, kTwoChannelOrders, kInt8},
    {HwFormat::R5G6B5, k565Orders, {}},
    {HwFormat::A1R5G5B5, k1555Orders, {}},
    {HwFormat::R32, kOneChannelOrders, kInt32},
    {HwFormat::R32F, kOneChannelOrders, kFloat},
    {HwFormat::R10G10B10A2, k1010102Orders, k101010},
    {HwFormat::R8G8B8A8, k8888Orders, kInt8},
    {HwFormat::R16G16B16A16F, kFourWordOrders, kHalf},
    {HwFormat::R16G16B16A16, kFourWordOrders, kInt16},
    {HwFormat::R32G32B32A32, kOnlyRGBA, kInt32},
    {HwFormat::R32G32B32A32F, kOnlyRGBA, kFloat},
    {HwFormat::R16, kOneChannelOrders, kInt16},
    {HwFormat::R16F, kOnlyR, kHalf},
    {HwFormat::R16G16, kTwoChannelOrders, kInt16},
    {HwFormat::R16G16F, kOnlyRG, kHalf},
    {HwFormat::R32G32, kTwoChannelOrders, kAny32},  // the GPU has no other format for two floats
};

/// How programs get the channels' values: as fractions (normalized), integers or floats.
NumberKind NumberOf(Type type) {
    switch (type) {
        case Type::SnormInt8:
        case Type::SnormInt16: return NumberKind::SignedNormalized;
        case Type::SignedInt8:
        case Type::SignedInt16:
        case Type::SignedInt32: return NumberKind::SignedInteger;
        case Type::UnsignedInt8:
        case Type::UnsignedInt16:
        case Type::UnsignedInt32: return NumberKind::UnsignedInteger;
        case Type::HalfFloat:
        case Type::Float: return NumberKind::Float;
        default: return NumberKind::UnsignedNormalized;
    }
}

/// Which channel of an element, or 0 or 1, programs get as red, green, blue and alpha.
ComponentSelects SelectsOf(Order order) {
    using enum ComponentSelect;
    switch (order) {
        case Order::A: return {Zero, Zero, Zero, X};
        case Order::RG:
        case Order::RGx: return {X, Y, Zero, One};
        case Order::RA: return {X, Zero, Zero, Y};
        case Order::RGB:
        case Order::RGBx: return {X, Y, Z, One};
        case Order::RGBA:
        case Order::Yuy2: return {X, Y, Z, W};
        case Order::BGRA: return {Z, Y, X, W};
        case Order::ARGB: return {Y, Z, W, X};
        case Order::Intensity: return {X, X, X, X};
        case Order::Luminance: return {X, X, X, One};
        default: return {X, Zero, Zero, One};
    }
}

}  // namespace

uint32_t ChannelTypeSize(ChannelType type) {
    switch (type) {
        case Type::SnormInt8:
        case Type::UnormInt8:
        case Type::SignedInt8:
        case Type::UnsignedInt8: return 1;
        case Type::SnormInt16:
        case Type::UnormInt16:
        case Type::UnormShort565:
        case Type::UnormShort555:
        case Type::SignedInt16:
        case Type::UnsignedInt16:
        case Type::HalfFloat: return 2;
        case Type::UnormInt101010:
        case Type::SignedInt32:
        case Type::UnsignedInt32:
        case Type::Float: return 4;
    }
    return 0;
}

uint32_t ImageElementSize(const ImageFormat& format) {
    const uint32_t size = ChannelTypeSize(format.type);
    switch (format.order) {
        case Order::RG:
        case Order::RA:
        case Order::RGx: return 2 * size;
        case Order::RGBA:
        case Order::BGRA:
        case Order::ARGB:
        case Order::Yuy2: return 4 * size;
        case Order::RGBx:  // four bytes; 5-5-5 and 10-10-10 are packed in one number
            return size == 1 ? 4 : size;
        default: return size;
    }
}

std::span<const SupportedFormat> SupportedFormats() { return kSupported; }

std::optional<ElementView> FindElementView(const ImageFormat& format) {
    for (const ElementRow& row : kElements) {
        if (std::ranges::find(row.orders, format.order) != row.orders.end() &&
            std::ranges::find(row.types, format.type) != row.types.end())
            return ElementView{row.format, NumberOf(format.type), SelectsOf(format.order)};
    }
    return {};
}

bool IsOrderOf(HwFormat format, ChannelOrder order) {
    const auto row = std::ranges::find(kElements, format, &ElementRow::format);
    return row != std::end(kElements) && std::ranges::find(row->orders, order) != row->orders.end();
}

std::optional<ChannelOrder> FindUsualChannelOrder(HwFormat format) {
    const auto row = std::ranges::find(kElements, format, &ElementRow::format);
    if (row == std::end(kElements)) return {};
    return row->orders.front();
}

}  // namespace mmd::compute
