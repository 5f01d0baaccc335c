#include "encode/first/engine/playback.h"

#include <algorithm>
#include <array>

#include "gpu/surface_lock.h"
#include "gpu/video_surface.h"
#include "platform/files.h"
#include "services/bytes.h"
#include "services/trace.h"

namespace mmd::first {
namespace {

/// Types of patches: what is written into the package.
enum PatchType : uint32_t {
    kNothing = 1,
    kOutputAddress = 2,
    kOutputBytes = 3,
    kFeedbackAddress = 4,
    kFeedbackRecords = 5,
    kReferencesAddress = 6,
    kReferencesLumaPitch = 7,
    kReferencesChromaPitch = 8,
    kIsTiled = 9,
    kTiling = 16,
    kLumaAddress = 17,
    kChromaAddress = 18,
    kLumaPitch = 19,
    kChromaPitch = 20,
    kChromaRow = 21,
    kFirstZero = 22,
    kSecondZero = 23,
    kOutputPerTask = 24,
};

/// Number of operands of a patch: an offset in the package, or two for the halves of an address. Those of the
/// input's planes have another one in front, from 0 to 2. Returns 0 for unknown types.
size_t OperandsOf(uint32_t type) {
    switch (type) {
        case kOutputAddress:
        case kFeedbackAddress:
        case kReferencesAddress: return 2;
        case kLumaAddress:
        case kChromaAddress: return 3;
        default: {
            const bool isKnown =
                (type >= kNothing && type <= kIsTiled) || (type >= kTiling && type <= kOutputPerTask);
            return isKnown ? 1 : 0;
        }
    }
}

bool ReadWords(platform::File& file, std::span<uint32_t> words) {
    return file.Read(std::as_writable_bytes(words)) == words.size_bytes();
}

}  // namespace

/// The package that is being loaded, with all from which patches take values.
struct Playback::Package {
    std::span<std::byte> bytes;
    std::vector<PacketAddress>& addresses;
    const EngineBuffers& buffers;
    const Task& task;
};

/// Name of a file of the present package, such as qorIBPackage_000001.bin.
std::string Playback::NameOf(const char* kind) const {
    constexpr size_t kDigits = 6;
    const std::string number = std::to_string(number_);
    const std::string zeros(kDigits - std::min(kDigits, number.size()), '0');
    return std::string(kind) + "_" + zeros + number + ".bin";
}

/// Reads the next package into `words`, and its picture into the task's surface, and applies its patches.
/// Returns the number of dwords, or 0 if that fails; the next call then tries the same package again.
size_t Playback::Load(std::span<uint32_t> words, std::vector<PacketAddress>& addresses,
                      const EngineBuffers& buffers, const Task& task) {
    auto file = platform::File::Open(NameOf("qorIBPackage"), platform::Mode::Read);
    if (!file || file->Size() > words.size_bytes()) return 0;
    const auto bytes = std::as_writable_bytes(words).first(static_cast<size_t>(file->Size()));
    if (file->Read(bytes) != bytes.size()) return 0;
    if (bytes.size() % 4 != 0) TraceFailure(TraceCategory::Encoding);

    if (task.input.Surface() && !LoadPicture(task.input)) return 0;
    if (!ApplyPatches({bytes, addresses, buffers, task})) return 0;
    ++number_;
    return bytes.size() / 4;
}

/// Reads an NV12 picture without header, if there is one. False if the surface can't be written.
bool Playback::LoadPicture(const InputPicture& picture) {
    hadPicture_ = false;
    auto file = platform::File::Open(NameOf("qorIBInputPic"), platform::Mode::Read);
    if (!file) return true;
    VideoSurface& surface = *picture.Surface();
    const SurfaceLock lock(surface);
    const SurfaceView* const frame = surface.GetPlane(PlaneRole::Frame);
    if (lock.Result() != Status::Ok || !frame) return false;
    for (size_t i = 0; i < 2; ++i) {
        const HwSurface* const plane = frame->GetPlaneResource(i);
        if (!plane || !plane->cpuAddress) return false;
        const size_t pitch = plane->GetPitchInFormat(HwFormat::R8);
        const size_t width = std::min<size_t>(picture.Width(), pitch);
        // The picture may end early: the rest stays as it was.
        for (size_t y = 0; y < picture.Height() / (i + 1); ++y) {
            file->Read({plane->cpuAddress + y * pitch, width});
        }
    }
    hadPicture_ = true;  // `PlaybackSession::Encode` submits packages until one has a picture
    return true;
}

/// Reads all patches, each a type with its operands, and applies them.
bool Playback::ApplyPatches(const Package& package) const {
    auto file = platform::File::Open(NameOf("qorIBPatchInfo"), platform::Mode::Read);
    if (!file) return false;
    uint32_t type = 0;
    while (ReadWords(*file, {&type, 1})) {
        std::array<uint32_t, 3> operands;
        const auto used = std::span(operands).first(OperandsOf(type));
        if (used.empty() || !ReadWords(*file, used) || !ApplyPatch(package, type, used)) return false;
    }
    return true;
}

/// Writes one value into the package. False if the patch is invalid, or the value doesn't exist in this run.
bool Playback::ApplyPatch(const Package& package, uint32_t type, std::span<const uint32_t> operands) const {
    const size_t size = package.bytes.size();
    const size_t offset = operands.back();
    const auto put = [&](const auto& value) {
        if (offset >= size || size - offset < sizeof value) return false;
        Put(package.bytes, offset, value);
        return true;
    };
    const auto putAddress = [&](const HwSurface* plane) {
        // The halves of an address are next to each other, the high one first.
        const uint32_t high = operands[operands.size() - 2];
        if (!plane || high % 4 != 0 || offset != size_t{high} + 4 || size < 8 || high > size - 8)
            return false;
        package.addresses.push_back({.plane = plane, .dword = high / 4});
        return true;
    };
    const auto pitchOf = [](const HwSurface* plane) {
        return plane ? plane->GetPitchInFormat(HwFormat::R8) : 0;
    };
    const bool hasPicture = package.task.input.Surface() != nullptr;
    if (type >= kLumaAddress && type <= kChromaRow && !hasPicture) return false;
    const InputPicture::Layout picture = hasPicture ? package.task.input.GetLayout() : InputPicture::Layout{};
    constexpr uint32_t kMostKinds = 3;  // the first operand for planes must be lower
    switch (type) {
        case kNothing: return offset < size;
        case kOutputAddress: return putAddress(package.buffers.output);
        case kOutputBytes: return put(package.buffers.outputAreaBytes);
        case kFeedbackAddress: return putAddress(package.buffers.feedback);
        case kFeedbackRecords: return put(package.buffers.feedbackRecords);
        case kReferencesAddress: return putAddress(package.buffers.references);
        case kReferencesLumaPitch:
        case kReferencesChromaPitch: return put(pitchOf(package.buffers.references));
        case kIsTiled: return put(static_cast<uint8_t>(referenceTiling_ != 0 ? 1 : 0));
        case kTiling:
            return put(static_cast<uint8_t>(referenceTiling_ != 0 ? 2 : 0));  // as `Config::ReferenceLayout`
        case kLumaAddress: return operands[0] < kMostKinds && putAddress(picture.luma);
        case kChromaAddress: return operands[0] < kMostKinds && putAddress(picture.chroma);
        case kLumaPitch: return put(picture.lumaPitch);
        case kChromaPitch: return put(picture.chromaPitch);
        case kChromaRow: return put(picture.chromaRow);
        case kFirstZero:
        case kSecondZero: return put(uint8_t{0});
        case kOutputPerTask:
            return package.task.blocks.Has(kPictureSlot) &&
                   put(package.task.blocks.Get<engine::Picture>(kPictureSlot).outputBytes);
        default: return false;
    }
}

}  // namespace mmd::first
