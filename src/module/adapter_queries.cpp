#include <algorithm>
#include <iterator>
#include <mutex>

#include "gpu/surface_format.h"
#include "mmd/adapter_fields.h"
#include "mmd/driver_answers.h"
#include "mmd/driver_codes.h"
#include "module/adapter_core.h"
#include "module/adapter_info.h"
#include "module/device_base.h"
#include "module/device_services.h"
#include "platform/desktop.h"
#include "platform/dynamic_library.h"
#include "platform/system.h"
#include "power/computer_state.h"
#include "power/power_capability.h"
#include "services/debug_print.h"
#include "services/escape_block.h"
#include "services/settings.h"
#include "services/trace.h"

namespace mmd {
namespace {

// `DriverRequest<N>` is a request of N bytes; those without parameters have 20.

/// The text in a field, which may fill it without a terminator.
template <size_t kCapacity>
std::string TextOf(const std::array<char, kCapacity>& field) {
    return {field.begin(), std::find(field.begin(), field.end() - 1, '\0')};
}

/// Returns the bit that stands for a type of memory, by its name; 0 for an unknown one.
uint32_t MemoryTypeCode(std::string_view name) {
    struct Type {
        std::string_view name;
        uint32_t code;
    };
    static constexpr Type kTypes[] = {{"DDR2", 1},  {"DDR3", 2},   {"DDR4", 128}, {"GDDR2", 4},
                                      {"GDDR3", 8}, {"GDDR4", 16}, {"GDDR5", 32}, {"HBM", 64}};
    // The driver may have cut off the end of a name. So an empty one counts as the first type.
    const auto* type = std::ranges::find_if(kTypes, [&](const Type& t) { return t.name.starts_with(name); });
    return type != std::end(kTypes) ? type->code : 0;
}

/// Asks how many overlays and decoders are in use.
std::optional<UsageAnswer> QueryUse(DriverEscapes& driver) {
    return Ask<UsageAnswer>(driver, driver_escape::kUsage, UsageRequest{});
}

void PrintEngineClock(const EngineClocks& clocks) {
    DebugPrint("GetCachedClocks provided value pEngClk : %ldMHz\n",
               static_cast<long>(clocks.engine / kClockUnitsPerMHz));
}

/// Asks the driver for the current clocks or, if it has them elsewhere, for those of the sensors (in MHz).
std::optional<EngineClocks> QueryClocks(DriverEscapes& driver) {
    const DriverRequest<20> request(driver_request::kClocks);
    ClocksAnswer answer;
    const uint32_t status = driver.EscapeCommand(request.Bytes(), WritableBytes(answer));
    if (status == 0) return EngineClocks{answer.engine, answer.memory};

    constexpr uint32_t kAskOtherwise = 3;
    if (status != kAskOtherwise) return {};
    const auto sensors = Ask<SensorsAnswer>(driver, DriverRequest<20>(driver_request::kSensors));
    if (!sensors) return {};
    return EngineClocks{sensors->engine * kClockUnitsPerMHz, sensors->memory * kClockUnitsPerMHz};
}

/// Asks for the nominal clocks without a device: the system's display library forwards that to the driver.
std::optional<EngineClocks> AskDisplayLibrary() {
    using Escape = int32_t (*)(const char* display, uint32_t requestSize, const void* request,
                               uint32_t answerSize, void* answer);
    const auto library = platform::DynamicLibrary::Open("oxqpdl64.dll");
    const auto escape = library ? reinterpret_cast<Escape>(library->Find("OxqDMM_ExtEscapeExA")) : nullptr;
    if (!escape) return {};

    // The library adds the size itself, so leave out the first four bytes. The driver expects 1 as parameter.
    const DriverRequest<32> request(driver_request::kNominalClocks, {1});
    const auto body = request.Bytes().subspan(4);
    for (const platform::Display& display : platform::Displays()) {
        if (!display.attached) continue;
        NominalClocksAnswer answer;
        const auto answerBody = WritableBytes(answer).subspan(4);
        if (escape(display.name.c_str(), static_cast<uint32_t>(body.size()), body.data(),
                   static_cast<uint32_t>(answerBody.size()), answerBody.data()) >= 0) {
            return EngineClocks{answer.engine, answer.memory};
        }
    }
    return {};
}

/// Successive numbers of Direct3D 9 formats with the same size: first, last, bits per pixel.
struct FormatRange {
    uint32_t first;
    uint32_t last;
    uint32_t bitsPerPixel;
};

constexpr FormatRange kFormats[] = {
    {20, 20, 24},   {21, 22, 32},    {23, 26, 16},   {27, 28, 8},    {29, 30, 16},   {31, 35, 32},
    {36, 36, 64},   {40, 40, 16},    {41, 41, 8},    {50, 50, 8},    {51, 51, 16},   {52, 52, 8},
    {60, 61, 16},   {62, 65, 32},    {67, 67, 32},   {70, 70, 16},   {71, 71, 32},   {72, 72, 16},
    {73, 73, 2},    {74, 79, 32},    {80, 81, 16},   {82, 83, 32},   {85, 85, 8},    {101, 101, 16},
    {102, 102, 32}, {110, 110, 64},  {111, 111, 16}, {112, 112, 32}, {113, 113, 64}, {114, 114, 32},
    {115, 115, 64}, {116, 116, 128}, {117, 117, 16}, {118, 118, 1},  {119, 119, 32}, {350, 352, 128},
    {357, 367, 64}, {370, 386, 32},  {387, 396, 16}, {397, 401, 8},  {402, 402, 1},  {403, 403, 32},
    {404, 406, 16}, {407, 412, 8},   {413, 418, 16}, {419, 422, 32}, {423, 428, 8},
};

struct FourccFormat {
    uint32_t code;
    uint32_t bitsPerPixel;
};

/// Bits per pixel of the formats with a FOURCC: those of luma, if it has a plane of its own. What "OXQ1"
/// and "OXQ2" hold isn't known.
constexpr FourccFormat kFourccFormats[] = {
    {Fourcc("AYUV"), 32}, {Fourcc("RGBG"), 32}, {Fourcc("GRGB"), 32}, {Fourcc("UYVY"), 16},
    {Fourcc("YUY2"), 16}, {Fourcc("OXQ1"), 16}, {Fourcc("DXT1"), 16}, {Fourcc("NV12"), 8},
    {Fourcc("YV12"), 8},  {Fourcc("NV21"), 8},  {Fourcc("OXQ2"), 8},  {Fourcc("DXT2"), 8},
    {Fourcc("DXT3"), 8},  {Fourcc("DXT4"), 8},  {Fourcc("DXT5"), 8},
};

/// Stores what the driver answered about a display. False if its rotation isn't valid; the last one stays.
bool TakeAnswer(const DisplayAnswer& answer, DisplayTarget& target) {
    target.width = answer.width;
    target.height = answer.height;
    target.valid = true;
    if (answer.format != 0) target.bitsPerPixel = AdapterInfo::FormatBitsPerPixel(answer.format);
    if (answer.quarterTurns >= 4) return false;
    target.rotation = 90 * answer.quarterTurns;
    return true;
}

}  // namespace

/// Whether the computer runs under this hypervisor; others don't count.
bool AdapterInfo::RunsUnderHypervisor() { return platform::HasHypervisor(/*vendor=*/"XenVMMXenVMM"); }
bool AdapterInfo::IsCompositionEnabled() { return platform::IsCompositionOn(); }
bool AdapterInfo::IsWow64Process() { return platform::Is32BitOn64Bit(); }
/// The version of the system itself: capability models have rows for single service packs.
uint32_t AdapterInfo::GetServicePackMajor() { return platform::CurrentSystem().servicePack; }

/// Returns the system's generation: 3 for version 6.0, 4 for 6.1, 6 for 10.0, and 5 for all others.
uint32_t AdapterInfo::GetSystemGeneration() {
    const platform::SystemVersion system = platform::CurrentSystem();
    if (system.major == 6 && system.minor == 0) return 3;
    if (system.major == 6 && system.minor == 1) return 4;
    if (system.major == 10 && system.minor == 0) return 6;
    return 5;
}

uint32_t AdapterInfo::GetOverlaysInUse(GpuDevice& device) const {
    const auto use = QueryUse(device);
    return use ? use->overlays : 0;
}

uint32_t AdapterInfo::GetActiveDecodeContexts(GpuDevice& device) const {
    const auto use = QueryUse(device);
    return use ? use->decodeContexts : 0;
}

bool AdapterInfo::IsUnderlaySupported(const GpuDevice& device) const {
    return SettingsOf(device).IsOn(Setting::UnderlayHWSupport) && device.HasDisplayPlane() &&
           record_.underlaySupported;
}

/// Asks the driver whether another GPU can take over from this one.
bool AdapterInfo::HasSwitchableGraphics(GpuDevice& device) const {
    const auto answer =
        Ask<SwitchableGraphics>(device, driver_escape::kSwitchableGraphics, SwitchableGraphics{});
    return answer && answer->hasOtherGpu == 1;
}

bool AdapterInfo::IsPowerManaged(GpuDevice& device) const {
    const auto answer = Ask<PowerManagedAnswer>(device, DriverRequest<20>(driver_request::kPowerManaged));
    return answer && answer->isManaged != 0;
}

/// Returns the clocks of the host's table for mains or battery.
EngineClocks AdapterInfo::GetCachedClocks(const GpuDevice& device) const {
    constexpr size_t kOnMains = 0;
    constexpr size_t kOnBattery = 1;
    const AdapterCore& adapter = device.Adapter();
    const auto [engine, memory] =
        adapter.CachedClocks(adapter.Computer().IsOnBattery() ? kOnBattery : kOnMains);
    // The table is in MHz, except that of family 141's first revisions, which is in the driver's units.
    const uint32_t units = record_.familyId == 141 && record_.revisionId < 20 ? 1 : kClockUnitsPerMHz;
    return {engine * units, memory * units};
}

/// Returns the current clocks, and prints those of the host's table for developers.
std::optional<EngineClocks> AdapterInfo::GetClocks(GpuDevice& device) const {
    if (!device.UsesHostClockTable()) return QueryClocks(device);
    const EngineClocks clocks = GetCachedClocks(device);
    PrintEngineClock(clocks);
    DebugPrint("GetCachedClocks provided valu pMemClk: %ldMHz\n",
               static_cast<long>(clocks.memory / kClockUnitsPerMHz));
    return clocks;
}

std::optional<uint32_t> AdapterInfo::GetEngineClock(GpuDevice& device) const {
    const bool isCached = device.UsesHostClockTable();
    const auto clocks = isCached ? GetCachedClocks(device) : QueryClocks(device);
    if (isCached) PrintEngineClock(*clocks);
    return clocks ? std::optional(clocks->engine) : std::nullopt;
}

/// Asks for the nominal clocks, with 1 as parameter. Without an answer, `clocks` are those of the host.
bool AdapterInfo::QueryClocksDirect(GpuDevice* device, EngineClocks& clocks) const {
    std::optional<EngineClocks> reported;
    if (!device) {
        reported = AskDisplayLibrary();
    } else if (const auto answer = Ask<NominalClocksAnswer>(
                   *device, DriverRequest<32>(driver_request::kNominalClocks, {1}))) {
        reported = {answer->engine, answer->memory};
    }
    clocks = reported.value_or(
        EngineClocks{adapter_a::kEngineMHz.In(recordA_), adapter_a::kMemoryMHz.In(recordA_)});
    return reported.has_value();
}

/// Asks for the current clocks by the request for families before 120.
std::optional<EngineClocks> AdapterInfo::QueryClockPair(GpuDevice& device) const {
    const auto answer = Ask<ClockPairAnswer>(device, DriverRequest<20>(driver_request::kClockPair));
    if (!answer) return {};
    return EngineClocks{answer->engine, answer->memory};
}

/// Asks for the current clocks by the request of newer drivers, which say which of the two are valid.
std::optional<AdapterInfo::ReportedClocks> AdapterInfo::QueryReportedClocks(GpuDevice& device) const {
    const auto answer = Ask<ReportedClocksAnswer>(device, DriverRequest<20>(driver_request::kReportedClocks));
    if (!answer) return {};
    ReportedClocks clocks;
    if (answer->valid & answer->kEngine) clocks.engine = answer->engine;
    if (answer->valid & answer->kMemory) clocks.memory = answer->memory;
    return clocks;
}

/// Asks the driver for the clocks of a power level.
std::optional<LevelClocks> AdapterInfo::GetLevelClocks(GpuDevice& device, uint32_t level) const {
    const auto answer =
        Ask<LevelClocksAnswer>(device, DriverRequest<36>(driver_request::kLevelClocks, {level}));
    if (!answer) return {};
    return LevelClocks{.engine = answer->engine,
                       .memory = answer->memory,
                       .video = answer->video,
                       .decode = answer->decode,
                       .lowestEngine = answer->lowestEngine,
                       .lowestMemory = answer->lowestMemory};
}

/// Returns the clocks of the highest level. Where the driver supports power requests, they are limited to the
/// current ones in the host's table. Without the table, the limit is a second answer for the same level.
std::optional<LevelClocks> AdapterInfo::GetClockLimits(GpuDevice& device) const {
    constexpr uint32_t kHighestLevel = 0x18004;  // the driver's code
    auto limits = GetLevelClocks(device, kHighestLevel);
    if (!limits || !QueryPowerEscapeSupport(device)) return limits;

    const auto limitTo = [&](const auto& present) {
        if (!present) return;
        limits->engine = std::min(limits->engine, present->engine);
        limits->memory = std::min(limits->memory, present->memory);
    };
    if (device.UsesHostClockTable()) {
        limitTo(GetClocks(device));
    } else {
        limitTo(GetLevelClocks(device, kHighestLevel));
    }
    return limits;
}

/// Asks for the versions of the firmware and the type of memory.
bool AdapterInfo::QueryMemoryInfo(GpuDevice& device) {
    const auto answer =
        Ask<FirmwareAndMemoryAnswer>(device, DriverRequest<20>(driver_request::kFirmwareAndMemory));
    if (!answer) return false;
    FirmwareInfo firmware{TextOf(answer->version), TextOf(answer->date), TextOf(answer->partNumber)};
    const std::string type = TextOf(answer->memoryType);

    const std::scoped_lock lock(lock_);
    reported_.firmware = std::move(firmware);
    if (answer->valid & answer->kHasMemoryType) reported_.memoryType = MemoryTypeCode(type);
    return true;
}

FirmwareInfo AdapterInfo::GetFirmwareInfo() const { return Read(&Reported::firmware); }

uint32_t AdapterInfo::GetMemoryTypeCode() const { return Read(&Reported::memoryType); }

/// Asks the driver for each display. A display that doesn't answer keeps its last size.
bool AdapterInfo::RefreshDisplayTargets(GpuDevice& device) {
    std::array<DisplayTarget, kDisplayTargetCount> targets;
    {
        const std::scoped_lock lock(lock_);
        targets = reported_.targets;
    }

    std::array<uint32_t, kDisplayTargetCount> indices{};
    uint32_t connected = 0;
    bool known = false;
    for (uint32_t i = 0; i < kDisplayTargetCount; ++i) {
        DisplayTarget& target = targets[i];
        target.flags |= 31;  // nothing reads these flags
        const auto ask = [&] {
            return Ask<DisplayAnswer>(device, driver_escape::kDisplay, DisplayRequest{.display = i});
        };
        auto answer = ask();
        if (!answer) answer = ask();  // once more: a display that has gone would stay until the next change
        known = answer && TakeAnswer(*answer, target);  // only the last display counts
        // The host's events only list connected displays: `GetTargetRefreshRate` needs their index there.
        if (answer && answer->isConnected != 0) indices[i] = connected++;
    }

    const std::scoped_lock lock(lock_);
    reported_.targets = targets;
    reported_.targetIndices = indices;
    return known;
}

void AdapterInfo::RefreshDisplays(GpuDevice& device) {
    if (!RefreshDisplayTargets(device)) TraceFailure(TraceCategory::AdapterQueries);
}

/// Asks the driver which of two modes displays scale pictures with; if it names neither, the last one stays.
/// The mode and `checkWord` are only passed on to callers.
bool AdapterInfo::RefreshDisplayScaling(GpuDevice& device) {
    const auto answer = Ask<DisplayScalingAnswer>(device, DriverRequest<20>(driver_request::kDisplayScaling));
    if (!answer) return false;
    const std::scoped_lock lock(lock_);
    if (answer->modes & answer->kSecond) {
        reported_.displayScalingMode = 2;
    } else if (answer->modes & answer->kFirst) {
        reported_.displayScalingMode = 1;
    }
    reported_.displayCheckWord = answer->checkWord;
    return true;
}

/// Asks the driver whether it takes power requests for displays. If so, videos keep their quality on battery.
bool AdapterInfo::RefreshDisplayPowerFlag(GpuDevice& device) {
    const auto answer = QueryPowerCapability(device, PowerCapability::Displays);
    if (!answer) return false;
    const std::scoped_lock lock(lock_);
    reported_.displayPowerFlag = answer->front() == 1;
    return true;
}

uint32_t AdapterInfo::GetDisplayCheckWord() const { return Read(&Reported::displayCheckWord); }

uint32_t AdapterInfo::GetDisplayScalingMode() const { return Read(&Reported::displayScalingMode); }

bool AdapterInfo::KeepsQualityOnBattery() const { return Read(&Reported::displayPowerFlag); }

std::optional<DisplayTarget> AdapterInfo::GetDisplayTarget(size_t index) const {
    if (index >= kDisplayTargetCount) return {};
    const std::scoped_lock lock(lock_);
    return reported_.targets[index];
}

uint32_t AdapterInfo::GetDisplayTargetIndex(size_t index) const {
    if (index >= kDisplayTargetCount) return 0;
    const std::scoped_lock lock(lock_);
    return reported_.targetIndices[index];
}

/// Takes the largest width and height of all displays. Rotated ones swap the two.
DisplaySize AdapterInfo::GetMaxTargetSize() const {
    DisplaySize largest;
    const std::scoped_lock lock(lock_);
    for (const DisplayTarget& target : reported_.targets) {
        const bool isUpright = target.rotation % 180 == 0;
        largest.width = std::max(largest.width, isUpright ? target.width : target.height);
        largest.height = std::max(largest.height, isUpright ? target.height : target.width);
    }
    return largest;
}

void AdapterInfo::ReadSystemModes(bool on) {
    const std::scoped_lock lock(lock_);
    reported_.readsSystemModes = on;
}

/// Returns a display's size as the driver reported it last or, after `ReadSystemModes`, as the system set it.
std::optional<DisplaySize> AdapterInfo::GetDesktopSize(size_t index) const {
    {
        const std::scoped_lock lock(lock_);
        if (!reported_.readsSystemModes) {
            if (index >= kDisplayTargetCount) return {};
            return DisplaySize{reported_.targets[index].width, reported_.targets[index].height};
        }
    }
    const auto displays = platform::Displays();
    if (index >= displays.size()) return {};
    return DisplaySize{displays[index].current.width, displays[index].current.height};
}

uint32_t AdapterInfo::GetTargetArea() const {
    uint32_t area = 0;
    const std::scoped_lock lock(lock_);
    for (const DisplayTarget& target : reported_.targets) area += target.width * target.height;
    return area;
}

/// Adds up the displays' pixels, in proportion to their refresh rates. The list ends with a rate of 0.
uint32_t AdapterInfo::GetSixtyHzNormalizedPixelCount(const GpuDevice& device) const {
    uint64_t pixels = 0;
    for (const auto& display : device.Adapter().Computer().Displays()) {
        if (display.refreshRate == 0) break;
        pixels += uint64_t{display.width} * display.refreshRate * display.height / 60;
    }
    return pixels != 0 ? static_cast<uint32_t>(pixels) : GetTargetArea();
}

/// Adds up the pixels of all displays. Their list ends with the first one without a refresh rate.
uint32_t AdapterInfo::GetDesktopArea(const GpuDevice& device) const {
    uint32_t area = 0;
    for (const auto& display : device.Adapter().Computer().Displays()) {
        if (display.refreshRate == 0) break;
        area += display.width * display.height;
    }
    return area != 0 ? area : GetTargetArea();
}

bool AdapterInfo::GetDesktopSpanFlag(const GpuDevice& device) const {
    constexpr uint32_t kSpanned = 1 << 2;
    const auto displays = device.Adapter().Computer().Displays();
    return std::ranges::any_of(displays, [](const auto& display) { return display.flags & kSpanned; });
}

/// Returns a display's refresh rate, as the host's last event said; 0 without one. The event only lists
/// connected displays. Others have index 0 here, and so get the rate of the first one that is connected.
uint32_t AdapterInfo::GetTargetRefreshRate(const GpuDevice& device, size_t index) const {
    const auto displays = device.Adapter().Computer().Displays();
    const uint32_t entry = GetDisplayTargetIndex(index);
    return entry < displays.size() ? displays[entry].refreshRate : 0;
}

/// Asks for three values about the displays, of which only the host knows the meaning. Invalid ones become 0.
std::optional<std::array<uint32_t, 3>> AdapterInfo::QueryDisplayValues(GpuDevice& device) const {
    const auto answer = Ask<DisplayValuesAnswer>(device, driver_escape::kDisplayValues,
                                                 DisplayValuesRequest{.isStereo = device.IsStereo()});
    if (!answer) return {};
    const auto [first, second, third] = answer->values;
    return std::array{uint32_t{first == 1}, second == 1 || second == 2 ? second : 0, third};
}

/// Looks the format up by its number, and then as a FOURCC.
uint32_t AdapterInfo::FormatBitsPerPixel(uint32_t format) {
    for (const FormatRange& range : kFormats) {
        if (format >= range.first && format <= range.last) return range.bitsPerPixel;
    }
    const auto* fourcc = std::ranges::find(kFourccFormats, format, &FourccFormat::code);
    return fourcc != std::end(kFourccFormats) ? fourcc->bitsPerPixel : 0;
}

}  // namespace mmd
