#pragma once

#include <cstdint>

#include "gpu/surface_rect.h"
#include "gpu/video_surface.h"
#include "services/status.h"
#include "videoproc/passes/shader_pass.h"

namespace mmd {

class CscMatrix;
struct VideoScaler;

/// Chroma that programs read in place of a picture's own, up to this size. It counts elements.
struct ChromaOverride {
    const HwSurface* plane = nullptr;
    TextureSize size{};
    ChromaSiting siting{};  ///< as if each element were shared by four pixels

    explicit operator bool() const { return plane != nullptr; }
};

/// How a picture goes from one surface to another.
struct BlitOptions {
    bool isSmooth = false;                  ///< a change of size uses the better filters
    bool isByHost = false;                  ///< no program of the library draws
    bool isOpaque = false;                  ///< whatever the alpha of RGB says
    bool shrinksByPhases = false;           ///< smaller NV12 pictures get filters that suit their size
    uint32_t rotation = 0;                  ///< clockwise, in degrees
    const VideoSurface* weights = nullptr;  ///< for smooth changes of size, of four taps; null: the sampler's
    const CscMatrix* matrix = nullptr;      ///< null: what suits the surfaces
    float gamma = 0;                        ///< of RGB; 0 for the display's
    float chromaShift = 0;  ///< AYUV takes its colours so many of its pixels further right, if it can
    ChromaOverride chromaOverride{};
    const VideoScaler* videoScaler = nullptr;  ///< scales a video with its own filter; null: by default
};

// These functions draw or run a kernel, whichever the GPU has; `Failed` if it has neither. None takes decode
// targets whose fields lie one after the other.

SurfaceRect WholeRect(const VideoSurface& surface);
/// In elements.
SurfaceRect WholeRect(const HwSurface& plane);

/// The n-th plane of the frame; null if there is none.
HwSurface* FindPlane(VideoSurface& surface, size_t index);

/// What a plane shows in its part of `to`, in elements of the source. Both rectangles count pixels. The last
/// elements of odd sizes cover more than there is, which mustn't stretch the others: this may end behind the
/// part, so programs have to be told where the source ends.
SurfaceRect PartToRead(const HwSurface& target, const SurfaceRect& to, const HwSurface& source,
                       const SurfaceRect& from);

// What lies behind the part that is shown doesn't mix with its edges: a program sees a picture that ends
// there.

/// Of one plane. The rectangle counts its elements.
TextureSize SizeUpTo(const HwSurface& plane, const SurfaceRect& from);
/// Of luma, with the last pixels that share their chroma. Otherwise the two planes would count different
/// sizes as one.
TextureSize ShownSize(const HwSurface& luma, const SurfaceRect& from);
TextureSize ChromaSize(const HwSurface& chroma, const TextureSize& luma);
/// Of luma and one or two planes of chroma.
PassList<TextureSize> SizesOf(const PassList<const HwSurface*>& planes, const SurfaceRect& from);

/// Scales by weights of four taps, which lie in the second image. Chroma may follow. The first size tells
/// where the source ends; without it, that is the end of the part.
Status DrawByWeights(GpuDevice& device, const ShaderPass& pass, PassWork work);

/// Copies or scales one plane. Rectangles count its elements.
Status ScalePlane(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                  const SurfaceRect& from, const BlitOptions& options = {});
/// The same for pictures with alpha, which need colours also where nobody sees any.
Status ScaleWithAlpha(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                      const SurfaceRect& from, const SurfaceRect& whole = {});
/// The same for pictures that keep their size but move by parts of a pixel, and end with `size`.
Status MovePixels(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                  const SurfaceRect& from, const TextureSize& size);
/// The same for a plane's part in what is shown of a picture. Rectangles count the pictures' pixels.
Status ScalePart(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                 const SurfaceRect& from, const BlitOptions& options = {});
/// All planes of a picture or a field. Rectangles count its pixels.
Status ScalePlanes(SurfaceView& target, SurfaceView& source, const SurfaceRect& to, const SurfaceRect& from,
                   const BlitOptions& options = {});
/// RGB without its alpha, to at least half of its size. A place between two pixels would miss others unless
/// it halves them. No kernel takes more of them, but one lays two pictures over a third: all are the same
/// here, each a little aside.
Status ShrinkPixels(const HwSurface& target, const HwSurface& source, const SurfaceRect& to,
                    const SurfaceRect& from);
/// Brings two fields together, unscaled. Both rectangles count pixels of a frame.
Status WeaveFields(SurfaceView& target, SurfaceView& top, SurfaceView& bottom, const SurfaceRect& to,
                   const SurfaceRect& from);
Status FillPlane(const HwSurface& plane, const SurfaceRect& rect, uint32_t color);

}  // namespace mmd
