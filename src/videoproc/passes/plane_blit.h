#pragma once

#include <cstdint>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/passes/shader_pass.h"

namespace mmd {

class CscMatrix;
struct VideoScaler;

/// A chroma plane that is read instead of the picture's own, for example one that was scaled separately.
struct ChromaOverride {
    const HwSurface* plane = nullptr;  ///< null: the picture's own
    TextureSize size{};                ///< where it ends, in elements
    ChromaSiting siting{};             ///< from the centre of its elements; 1 is their edge

    explicit operator bool() const { return plane != nullptr; }
};

/// How to copy a picture. Of the filters, `usesVpScalePass` goes first, then `videoScaler`, then `fourTaps`.
struct BlitOptions {
    bool fourTaps = false;  ///< scales with four taps or more, where the GPU can, instead of bilinearly
    bool isByHost = false;  ///< the host copies the picture instead of the library's programs
    bool isOpaque = false;  ///< an RGB target gets alpha 1, whatever the source has
    /// Downscales NV12 by filters that suit the ratio, with weights for many positions between two pixels.
    bool usesVpScalePass = false;
    uint32_t rotation = 0;  ///< clockwise, in degrees
    /// Weights of four taps, from `WriteWeights`, if `fourTaps` is set. Null: the GPU's sampler has its own.
    const VideoSurface* weights = nullptr;
    const CscMatrix* matrix = nullptr;  ///< converts colours; null: the matrix that suits both surfaces
    float gamma = 0;                    ///< of an RGB target; 0: the display's
    /// An AYUV target gets its chroma from so many pixels further right: -0.5 for blends with packed video.
    float chromaShift = 0;
    ChromaOverride chromaOverride{};
    const VideoScaler* videoScaler = nullptr;  ///< scales a video with its own filter; null: by default
};

// These draw or run a kernel, or fail. Decode targets with separate fields only have planes of these fields.

SurfaceRect WholeRect(const VideoSurface& surface);
SurfaceRect WholeRect(const HwSurface& plane);  ///< in elements

HwSurface* FindPlane(VideoSurface& surface, size_t index);  ///< null if there is none

/// Returns what a pass has to read of the plane `source`, in its elements, when a picture's rectangle `from`
/// is drawn at `to`, both in pixels. If `to` ends within an element of chroma, all of that is drawn. The
/// result then ends after `from`, and `PassWork::sizes` has to keep the pass from reading beyond.
SurfaceRect PartToRead(const HwSurface& target, const SurfaceRect& to, const HwSurface& source,
                       const SurfaceRect& from);

// For `PassWork::sizes`: planes end where the source rectangle does, so that filters don't read beyond it.

/// The size for a single plane. `from` is in its elements, and may be mirrored.
TextureSize SizeUpTo(const HwSurface& plane, const SurfaceRect& from);
/// The size for luma, in whole chroma samples: shaders use the same relative positions for both planes.
TextureSize ShownSize(const HwSurface& luma, const SurfaceRect& from);
TextureSize ChromaSize(const HwSurface& chroma, const TextureSize& luma);  ///< for 4:2:0; `luma`: its size
/// The sizes for luma and one or two planes of chroma.
PassList<TextureSize> SizesOf(const PassList<const HwSurface*>& planes, const SurfaceRect& from);

/// Scales with four taps each way. The images are the source, the weights (`WriteWeights`), and chroma if the
/// shader reads it. The source ends at the first of `work.sizes` or, without one, where `work.from` does.
Status DrawByWeights(GpuDevice& device, const ShaderPass& pass, PassWork work);

/// Copies or scales one plane. Rectangles are in its elements.
Status ScalePlane(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                  const SurfaceRect& from, const BlitOptions& options = {});
/// Scales RGB with alpha by a bilinear kernel, which mixes transparent pixels' colours into visible ones: the
/// source has to be premultiplied. `whole`: what may be read of the source, if that is more than `from`.
Status ScaleWithAlpha(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                      const SurfaceRect& from, const SurfaceRect& whole = {});
/// Copies a plane that keeps its size but moves by a fraction of a pixel. The source ends at `size`.
Status MovePixels(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                  const SurfaceRect& from, const TextureSize& size);
/// As `ScalePlane`, but rectangles are in pixels of the pictures to which the planes belong.
Status ScalePart(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                 const SurfaceRect& from, const BlitOptions& options = {});
/// Copies or scales all planes of a frame or a field. Rectangles are in its pixels.
Status ScalePlanes(SurfaceView& target, SurfaceView& source, const SurfaceRect& to, const SurfaceRect& from,
                   const BlitOptions& options = {});
/// Downscales RGB without alpha to no less than half of its size, with kernels. Unless that is an exact half,
/// one bilinear sample for each new pixel would skip some of the old ones, so this takes three.
Status ShrinkPixels(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                    const SurfaceRect& from);
/// Weaves two fields into a frame, unscaled. Both rectangles are in pixels of the frame.
Status WeaveFields(SurfaceView& target, SurfaceView& top, SurfaceView& bottom, const SurfaceRect& to,
                   const SurfaceRect& from);
/// Fills a rectangle, in elements. `color` has the bytes of an element, the first one lowest.
Status FillPlane(const HwSurface& plane, const SurfaceRect& rect, uint32_t color);

}  // namespace mmd
