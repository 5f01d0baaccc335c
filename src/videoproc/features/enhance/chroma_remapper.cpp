#include "videoproc/features/enhance/chroma_remapper.h"

#include <cstring>

#include "gpu/instruments/perf_scope.h"
#include "gpu/packet_writer.h"
#include "gpu/pass_tags.h"
#include "gpu/surface_lock.h"
#include "module/device_base.h"
#include "videoproc/passes/pass_rows.h"
#include "videoproc/passes/plane_blit.h"

// Each picture is drawn with the table that the GPU has. When the user's settings change, a thread computes
// another one, which replaces it with the next picture.

namespace mmd {
namespace {

/// Reads how the user wants colours: `TweakOr` returns its second argument unless a developer's tool has set
/// another value. `ToFraction` converts sliders to 0 to 1.
ChromaChange ReadChange(const FeatureSettings& settings) {
    const float vivid = ToFraction(settings.Strengths().colorVibrance);
    const float skin = ToFraction(settings.Strengths().fleshtone);
    const auto tweakOr = [&](std::string_view name, float usual) { return settings.TweakOr(name, usual); };
    const bool isSkinWanted = settings.IsOn(VqFeature::FleshtoneEnhance);
    constexpr ChromaChange::Pull kUsual{};
    return {
        .isVivid = settings.IsOn(VqFeature::ColorVibrance),
        .vividness = {.red = tweakOr("VividRed", vivid),
                      .green = tweakOr("VividGreen", vivid),
                      .blue = tweakOr("VividBlue", vivid),
                      .yellow = tweakOr("VividYellow", vivid),
                      .inner = tweakOr("VividInner", ChromaChange::Vividness{}.inner),
                      .outer = tweakOr("VividOuter", vivid)},
        .pullsHues = tweakOr("SkinPull", isSkinWanted ? 1.0f : 0.0f) > 0.1f,  // a switch
        .pull = {.centre = {tweakOr("SkinU", kUsual.centre[0]), tweakOr("SkinV", kUsual.centre[1])},
                 .width = tweakOr("SkinWidth", kUsual.width),
                 .strength = tweakOr("SkinStrength", skin),
                 .distance = tweakOr("SkinDistance", kUsual.distance),
                 .sharpness = tweakOr("SkinSharpness", kUsual.sharpness),
                 .snap = tweakOr("SkinSnap", kUsual.snap),
                 .hues = {tweakOr("SkinHueAbove", kUsual.hues[0]), tweakOr("SkinHueBelow", kUsual.hues[1])}}};
}

/// Copies the table, two bytes an entry, into a surface, whose rows may be longer.
Status WriteTable(VideoSurface& surface, std::span<const std::byte, kChromaTableBytes> bytes) {
    constexpr size_t kRow = size_t{kChromaTableSide} * 2;
    SurfaceLock lock(surface);
    if (lock.Result() != Status::Ok) return lock.Result();
    const size_t pitch = surface.MainPlane()->pitch * size_t{2};
    for (size_t row = 0; row < kChromaTableSide; ++row)
        std::memcpy(lock.Bytes().subspan(row * pitch, kRow).data(), &bytes[row * kRow], kRow);
    return lock.Unlock();
}

}  // namespace

Status RemapChroma(GpuDevice& device, Shader program, const ChromaPlanes& planes, const SurfaceRect& area,
                   const std::array<float, 5>& blueWhites) {
    const auto& [startLuma, fullLuma, endSaturation, addedU, removedV] = blueWhites;
    // Constants and images have the order of the programs.
    const auto constants = FloatConstants({{startLuma, fullLuma, endSaturation, addedU}, {removedV}});
    const auto pass = passes::RemapChroma(program);
    PassWork work{.targets = {&planes.target}, .to = area, .from = area, .constants = constants};
    switch (program) {
        case Shader::RemapChroma:
            work.images = {&planes.source, &planes.table};
            work.constants = {};
            break;
        case Shader::TouchWhites: work.images = {&planes.source, &planes.luma, &planes.table}; break;
        default: work.images = {&planes.source, &planes.table, &planes.luma}; break;
    }
    return RunPass(device, pass, work);
}

ChromaRemapper::~ChromaRemapper() {
    if (next_) next_->isStopped = true;
}

/// Chooses the program: one that uses the table, one that makes whites bluer, or one that does both.
bool ChromaRemapper::Prepare(const EnhancementRequest& request) {
    const FeatureSettings& settings = request.settings;
    if (!request.choice.remapsChroma) return false;
    const ChromaChange change = ReadChange(settings);
    const bool usesTable = change.isVivid || change.pullsHues;
    const bool stretchesBlue = settings.IsOn(VqFeature::BlueStretch);
    if (!usesTable && !stretchesBlue) return false;
    const auto hasProgram = [&](Shader program) { return settings.HasShaders({program}); };
    Shader program = usesTable ? Shader::RemapChroma : Shader::TouchWhites;
    // Newer GPUs lack the program that does both, and only remap then.
    if (usesTable && stretchesBlue && hasProgram(Shader::RemapChromaAndWhites))
        program = Shader::RemapChromaAndWhites;
    if (!hasProgram(program)) return false;
    Use({program,
         change,
         {settings.TweakOr("BlueWhitesFrom", 0.5859375f), settings.TweakOr("BlueWhitesTo", 0.75f),
          settings.TweakOr("BlueWhitesDistance", 0.2f), settings.TweakOr("BlueWhitesBlue", 0.6f),
          settings.TweakOr("BlueWhitesRed", 0.7f)}});
    return true;
}

void ChromaRemapper::Use(const ChromaRemapSettings& settings) {
    // Keep the settings last: if there is no memory for the table, the next picture starts it.
    if (settings.change != settings_.change) StartTable(settings.change);
    settings_ = settings;
}

/// Computes a table on a new thread, or here without one. Gives up an older one, but not without memory.
void ChromaRemapper::StartTable(const ChromaChange& change) {
    const auto table = std::make_shared<Table>();
    const auto work = [table, change] {
        table->isReady = FillChromaTable(change, table->bytes, table->isStopped);
        return 0u;
    };
    std::function<uint32_t()> body = work;
    if (next_) next_->isStopped = true;
    next_ = table;
    worker_ = platform::NativeThread::Start(std::move(body));
    if (!worker_) work();
}

/// Copies a new table to the GPU once it is ready. Before the first one, the GPU's table keeps all colours.
Status ChromaRemapper::LoadTable() {
    if (!table_) {
        const Status status =
            CreateSurface(device_, table_, kChromaTableSide, kChromaTableSide, SurfaceFormat::XX88,
                          {.heapType = HeapType::Upload, .cpuUse = CpuUse::Writes});
        if (status != Status::Ok) return status;
        const auto unchanged = std::make_unique<Table>();  // too large for the stack
        FillChromaTable({}, unchanged->bytes, unchanged->isStopped);
        const Status written = WriteTable(*table_, unchanged->bytes);
        if (written != Status::Ok) {
            table_.reset();
            return written;
        }
    }
    if (!next_ || !next_->isReady) return Status::Ok;
    const Status status = WriteTable(*table_, next_->bytes);
    if (status == Status::Ok) next_.reset();
    return status;
}

Status ChromaRemapper::Run(const EnhancementStep& step) {
    const PerfScope section(device_, perf_section::kRemapChroma);
    const Status status = LoadTable();
    if (status != Status::Ok) return status;
    const auto writer = device_.MainWriter();
    if (settings_.program != Shader::TouchWhites) writer->TagPass(pass_tag::kColorTable);
    if (settings_.program != Shader::RemapChroma) writer->TagPass(pass_tag::kBlueWhites);
    const HwSurface &target = *FindPlane(step.to, 1), &source = *FindPlane(step.from, 1);
    return RemapChroma(device_, settings_.program,
                       {target, source, *table_->MainPlane(), *FindPlane(step.from, 0)},
                       target.ScaleRectToSurface(step.area), settings_.blueWhites);
}

}  // namespace mmd
