#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// How programs that encode a video anew ask which videos the GPU decodes for them. A blit carries the
// question.

namespace mmd {

enum class EncodeSupportQuestion : uint32_t { Streams = 0, Copies = 1 };

enum class EncodeSupport : uint32_t {
    Yes = 0,
    No = 0x80000000,
    NotAvailable = 0x80000002,
    OnlyProgressive = 0x81000000,
};

/// For `Streams`. Without an answer the results stay as they are.
struct EncodeStreamSupport {
    EncodeSupport status{};
    std::array<uint32_t, 5> reserved4{};
    EncodeSupport progressive{};  ///< in high definition, as are the next ones
    EncodeSupport interlaced{};
    EncodeSupport withSmaller{};  ///< beside one of standard definition
    EncodeSupport twoProgressive{};
    EncodeSupport twoInterlaced{};
};
static_assert(sizeof(EncodeStreamSupport) == 44 && offsetof(EncodeStreamSupport, progressive) == 24);

/// For `Copies`: whether applications get copies of decoded pictures.
struct EncodeCopySupport {
    static constexpr uint32_t kCopies = 0x3, kFilteredCopies = 0x400;
    static constexpr uint32_t kNv12 = 0x1, kYv12 = 0x2, kYuy2 = 0x4;

    EncodeSupport status{};
    std::array<uint32_t, 5> reserved4{};
    uint32_t abilities = 0;
    uint32_t formats = 0;  ///< that the copies may have
};
static_assert(sizeof(EncodeCopySupport) == 32 && offsetof(EncodeCopySupport, abilities) == 24);

}  // namespace mmd
