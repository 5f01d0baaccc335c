#include "gpu/chip_quirks.h"

#include "module/adapter_hw_record.h"
#include "module/adapter_info.h"

namespace mmd {

struct ChipQuirks::Defaults {
    std::array<bool, 8> flagsA;
    uint32_t firstRateLimit;
    uint32_t secondRateLimit;
    std::array<bool, 13> flagsB;
    ChipCheck check;
    bool adjustsValues;
};

const ChipQuirks::Defaults& ChipQuirks::DefaultsOf(GpuVariant variant) {
    using enum GpuVariant;
    static constexpr Defaults kOlder{{}, 0, 0, {0, 0, 1}, ChipCheck::None, false};
    static constexpr Defaults k130c{{1}, 61200, 0, {0, 0, 1}, ChipCheck::None, false};
    static constexpr Defaults k141{{1, 0, 0, 0, 0, 1},     122400, 0, {0, 0, 1, 0, 1},
                                   ChipCheck::ByDevice141, false};
    static constexpr Defaults k142a{{1, 1, 1, 0, 0, 1}, 61200,           979200,
                                    {0, 1, 1, 0, 0, 1}, ChipCheck::None, false};
    static constexpr Defaults k142b{
        {1, 1, 0, 1, 0, 1},        121500, 1944000, {0, 1, 1, 1, 1, 1, 0, 0, 0, 0, 1, 1},
        ChipCheck::ByRevision142b, true};
    static constexpr Defaults k143a{{1, 1, 0, 1, 0, 1}, 121500, 1944000, {0, 1, 1, 1, 1, 1, 0, 0, 0, 1, 1, 1},
                                    ChipCheck::None,    true};
    static constexpr Defaults k143b{
        {1, 1, 0, 0, 1, 1},        121500, 1944000, {0, 1, 1, 1, 0, 1, 1, 1, 1, 1, 1, 1},
        ChipCheck::ByRevision143b, true};
    static constexpr Defaults k143c{{0, 0, 0, 0, 1}, 121500, 1944000, {}, ChipCheck::ByRevision143b, true};

    switch (variant) {
        case Gpu130c:
            return k130c;
        case Gpu141a:
        case Gpu141b:
            return k141;
        case Gpu142a:
            return k142a;
        case Gpu142b:
            return k142b;
        case Gpu143a:
            return k143a;
        case Gpu143b:
        case Gpu146:
            return k143b;
        case Gpu143c:
            return k143c;
        default:
            return kOlder;
    }
}

ChipQuirks::ChipQuirks(GpuVariant variant)
    : flagsA_(DefaultsOf(variant).flagsA),
      firstRateLimit_(DefaultsOf(variant).firstRateLimit),
      secondRateLimit_(DefaultsOf(variant).secondRateLimit),
      flagsB_(DefaultsOf(variant).flagsB),
      check_(DefaultsOf(variant).check),
      adjustsValues_(DefaultsOf(variant).adjustsValues) {}

void ChipQuirks::Init(const AdapterInfo& info) {
    const uint32_t device = info.GetDeviceIdLow();
    const uint32_t revision = info.GetHwWord4();
    const auto revisionIn = [revision](uint32_t first, uint32_t last) {
        return revision >= first && revision <= last;
    };

    switch (check_) {
        case ChipCheck::None:
            break;
        case ChipCheck::ByDevice141:
            if (device == 0x686C) flagsB_[0] = true;
            break;
        case ChipCheck::ByRevision142b:
            if ((device == 0x1636 && revisionIn(225, 227)) || (device == 0x1638 && revisionIn(225, 226))) {
                flagsB_[2] = false;
            }
            break;
        case ChipCheck::ByRevision143b:
            if (revisionIn(40, 59) || revisionIn(192, 207)) flagsB_[12] = true;
            if (revisionIn(50, 59) || revisionIn(200, 207)) flagsB_[2] = false;
            break;
    }
}

uint32_t ChipQuirks::AdjustValue(uint32_t kind, uint32_t value) const {
    const bool limited = adjustsValues_ && (kind == 2 || kind == 5 || kind == 33);
    return limited && value != 0 ? 5 : value;
}

void ChipQuirks::SelectDisplayPipe(std::span<const DisplayPipe> pipes) {
    constexpr size_t kCapturesFromPipe = 8;
    if (!flagsB_[kCapturesFromPipe]) return;
    for (size_t i = 0; i < pipes.size(); ++i) {
        const DisplayPipe& pipe = pipes[i];
        if (pipe.type == 3 && pipe.words[1] == 1 && !(pipe.missing & DisplayPipe::kEncoder)) {
            selectedPipe_ = static_cast<uint32_t>(i);
            return;
        }
    }
}

}  // namespace mmd
