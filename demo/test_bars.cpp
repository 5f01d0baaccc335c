/*
 * Draws colour bars above a staircase of greys on a simulated surface, using only fill and copy
 * packets, and saves the result as a picture. RowPainter turns rows and columns into addresses.
 * One row of each pattern is filled piece by piece, then Repeat spreads it downwards, so the fills
 * must be written before the copies.
 */
#include "test_bars.h"

#include <algorithm>
#include <array>

#include "gpu/packet_writer.h"
#include "module/device_base.h"
#include "picture_file.h"
#include "simulator/host/testbed.h"

namespace {

constexpr uint32_t kWidth = 640, kHeight = 360, kPixelBytes = 4;
constexpr std::array<uint32_t, 8> kBars{0xFFFFFF, 0xFFFF00, 0x00FFFF, 0x00FF00,
                                        0xFF00FF, 0xFF0000, 0x0000FF, 0x000000};
constexpr uint32_t kBarRows = 270;  // below them, steps of grey

/// Writes packets that fill and copy rows of a surface.
class RowPainter {
public:
    RowPainter(mmd::PacketWriter& writer, const sim::SurfaceFacts& surface)
        : writer_(writer), surface_(surface) {}

    /// Pixels `first` to `end` of a row.
    void Fill(uint32_t row, uint32_t first, uint32_t end, uint32_t color) {
        // The end is exclusive: pixels 80 to 160 start at byte 320 and take 320 bytes.
        writer_.WriteCpDma({.destination = surface_.allocation,
                            .destinationAddress = Address(row) + uint64_t{first} * kPixelBytes,
                            .sourceSelect = mmd::DmaCopy::kData,
                            .data = color,
                            .bytes = (end - first) * kPixelBytes});
    }
    /// Repeats a row in those below it, up to `end`: twice as many with each copy.
    void Repeat(uint32_t row, uint32_t end) {
        // The rows done so far, including the first, are the source of the next copy, so source
        // and destination never overlap. For 270 rows the copies hold 1, 2, 4 and so on up to 128
        // rows, and the ninth just the missing 14.
        for (uint32_t done = 1; row + done < end; done *= 2) {
            const uint32_t count = std::min(done, end - row - done);
            writer_.WriteCpDma({.destination = surface_.allocation,
                                .destinationAddress = Address(row + done),
                                .source = surface_.allocation,
                                .sourceAddress = Address(row),
                                .bytes = count * surface_.layout.Pitch()});
        }
    }

private:
    uint64_t Address(uint32_t row) const {
        return surface_.address + uint64_t{row} * surface_.layout.Pitch();
    }

    mmd::PacketWriter& writer_;
    const sim::SurfaceFacts surface_;
};

}  // namespace

void DrawTestBars(const std::filesystem::path& path) {
    sim::Testbed bed;
    sim::Dx9Device& device = bed.OpenDx9();
    const sim::SurfaceHandle surface =
        device.CreateSurface({.width = kWidth, .height = kHeight, .format = sim::kXrgb8888});

    mmd::PacketWriter& writer = *device.Library()->MainWriter();
    constexpr uint32_t kBudget = 1000;
    writer.BeginCommands(kBudget, false);
    RowPainter painter(writer, device.Facts(surface));
    constexpr uint32_t kSteps = 16;
    for (uint32_t i = 0; i < kBars.size(); ++i) {
        // Multiplying before dividing makes neighbouring bars meet exactly and the last one end at
        // the full width.
        painter.Fill(0, kWidth * i / kBars.size(), kWidth * (i + 1) / kBars.size(), kBars[i]);
    }
    for (uint32_t i = 0; i < kSteps; ++i) {
        // The factor puts the same value in all three colours: step 3 is 0x333333, and step 15
        // reaches 0xFFFFFF.
        painter.Fill(kBarRows, kWidth * i / kSteps, kWidth * (i + 1) / kSteps, 0x111111 * i);
    }
    painter.Repeat(0, kBarRows);
    painter.Repeat(kBarRows, kHeight);
    writer.EndCommands();
    // The packets must be submitted before the surface is read below.
    writer.SubmitAndTime();

    WritePicture(path, device.View(surface));
}
