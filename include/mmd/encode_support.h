#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// How programs that transcode ask which videos the GPU decodes for them. They send an `EncodeSupportQuestion`
// as the `function` of a `HostExtensionBlit` to a device of `private_device::kEncodeSupport`; `data` is the
// record that the answer is written to.

namespace mmd {

/// `EncodeStreamSupport` or `EncodeCopySupport` is the record.
enum class EncodeSupportQuestion : uint32_t { Streams = 0, Copies = 1 };

/// Whether the GPU can do something.
enum class EncodeSupport : uint32_t {
    Yes = 0,
    No = 0x80000000,
    NotAvailable = 0x80000002,     ///< the GPU doesn't help programs that transcode
    OnlyProgressive = 0x81000000,  ///< yes, but not for interlaced video
};

/// Which videos the GPU decodes: in H.264, VC-1 and MPEG-2 alike. With `status` `NotAvailable` the other
/// fields stay as they are.
struct EncodeStreamSupport {
    EncodeSupport status{};
    std::array<uint32_t, 5> reserved4{};
    EncodeSupport progressive{};  ///< in high definition, as the fields after it
    EncodeSupport interlaced{};
    EncodeSupport withSmaller{};     ///< together with a video of standard definition
    EncodeSupport twoProgressive{};  ///< two at the same time
    EncodeSupport twoInterlaced{};
};
static_assert(sizeof(EncodeStreamSupport) == 44 && offsetof(EncodeStreamSupport, progressive) == 24);

/// Whether the program can get copies of decoded pictures that the CPU can read.
struct EncodeCopySupport {
    static constexpr uint32_t kCopies = 0x3, kFilteredCopies = 0x400;  ///< in `abilities`: also scaled ones
    static constexpr uint32_t kNv12 = 0x1, kYv12 = 0x2, kYuy2 = 0x4;   ///< in `formats`, as the next two

    EncodeSupport status{};
    std::array<uint32_t, 5> reserved4{};
    uint32_t abilities = 0;
    uint32_t formats = 0;  ///< that the copies may have
};
static_assert(sizeof(EncodeCopySupport) == 32 && offsetof(EncodeCopySupport, abilities) == 24);

}  // namespace mmd
