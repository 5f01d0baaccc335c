#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/dxx_processor_records.h"
#include "mmd/dxx_records.h"
#include "mmd/host_interface.h"

// How a Direct3D 11 host and the library work together; `example/direct3d11.cpp` is a host that does it. What
// host_interface.h says about threads and lifetimes also holds here, but each device has an adapter of its
// own. Entries return codes of host_result.h if nothing else is said.
//
// Objects. For each decoder, processor, enumerator or view, the host reserves as many bytes as the entry for
// its size returns, and passes their address to the entry that creates the object. The library stores its
// ticket there (`Ticket*`). All further calls identify the object by that address, so the bytes must stay in
// place until the object is destroyed.
//
// Resources. The host calls `CreateResource` for each resource and `OpenSlice` for each of its slices
// (subresources), allocates memory, and reports its location with `SetSliceLayout`, again whenever that
// changes.
//
// Decoding. What decode_records.h says about targets, their sizes and indices also holds here. If the
// application ends a picture that lacks something, such as a photo without its header, the target becomes
// black, and the entry returns 0 all the same.

namespace mmd {

class DxxDevice;

/// The callbacks that a Direct3D 11 host provides. Their first argument is the host's handle for the device.
/// They return 0 for success if nothing else is said. The first 20 callbacks, up to `AddAllocationRef`,
/// mustn't be null, though the library never calls those with the type `Unused`. Later ones may be: the
/// library then does without what they are for.
struct DxxRuntimeCallbacks {
    using Unused = void (*)();

    uint32_t size = 368;  ///< bytes of the record as the host knows it
    uint32_t reserved4 = 0;
    /// Sends a message to the kernel-mode driver.
    uint32_t (*Escape)(HostHandle device, const DxxEscapeRecord* escape){};
    Unused required2{};
    /// Tells whether the display shows stereo pictures, and whether an application uses it exclusively.
    uint32_t (*QueryDeviceState)(HostHandle device, DxxDeviceState* state){};
    Unused required4[2]{};
    /// Allocates GPU memory, or a range of GPU addresses, without a resource.
    uint32_t (*AllocateMemory)(HostHandle device, const DxxMemoryRequest* request, DxxMemory* memory){};
    uint32_t (*FreeMemory)(HostHandle device, const DxxMemoryRelease* release){};
    Unused required8[2]{};
    /// Creates a surface for the library. Before it returns, the host calls the library's entries for
    /// resources as for an application's surface.
    uint32_t (*CreateResource)(HostHandle device, const DxxCreateRecord* record,
                               DxxCreatedSurface* created){};
    /// Destroys such a surface; the host calls the library's `DestroyResource` before it returns.
    uint32_t (*DestroyResource)(HostHandle device, HostHandle resource){};
    /// Gives the CPU access to a slice. Waits until the GPU has finished with it. `flags` are the library's
    /// own; the host finds those that matter to it in `request`.
    uint32_t (*LockAllocation)(HostHandle device, const DxxLockRequest* request, DxxLockedMemory* memory,
                               uint32_t flags){};
    /// Ends the access. `flags` are those of the host's own call if that has led to this one; else 0.
    uint32_t (*UnlockAllocation)(HostHandle device, const DxxUnlockRequest* request, uint32_t flags,
                                 uint32_t reserved){};
    /// Makes a context, through which commands reach an engine. `data` is null, except for the context of
    /// `BltOnContext`.
    uint32_t (*CreateContext)(HostHandle device, const DxxContextRequest* request, DxxCreatedObject* created,
                              const void* data){};
    uint32_t (*DestroyContext)(HostHandle device, const DxxObjectRecord* context){};
    /// Submits the committed commands to the GPU.
    uint32_t (*ReleaseCommandBuffer)(HostHandle device, HostHandle context){};
    /// Announces that so many dwords of commands with so many references to allocations follow. The result
    /// isn't read.
    uint32_t (*PrepareCommandBuffer)(HostHandle device, HostHandle context, uint32_t dwords,
                                     uint32_t allocations){};
    /// Returns the address of the buffer; null: failure.
    void* (*GetCommandBuffer)(HostHandle device, HostHandle context, uint32_t dwords){};
    /// Adds the next `dwords` of the buffer to the commands that will run.
    uint32_t (*CommitCommandBuffer)(HostHandle device, HostHandle context, uint32_t dwords){};
    /// Says in which allocation an address in the next commands lies.
    uint32_t (*AddAllocationRef)(HostHandle device, const DxxAllocationRef* reference){};

    Unused unused21[5]{};
    /// These two also get the library's tickets of the surfaces. `edges` is the rectangle to fill before it
    /// was rounded: left, top, right, bottom.
    uint32_t (*Blt)(HostHandle device, const DxxBltRecord* blit, Ticket destination, Ticket source){};
    uint32_t (*ColorFill)(HostHandle device, const DxxFillRecord* fill, Ticket surface,
                          const std::array<float, 4>* edges){};
    /// Returns where the context's command buffer lies.
    uint32_t (*QueryContext)(HostHandle device, const DxxContextQuery* query, DxxContextInfo* info){};
    Unused unused29[2]{};
    /// Keeps surfaces in GPU memory while an engine uses them. Without this callback they have to stay there
    /// always.
    uint32_t (*MakeResident)(HostHandle device, const DxxResidency* residency){};
    /// Ends that.
    uint32_t (*Evict)(HostHandle device, const DxxResidency* residency){};
    /// Repeats a copy that the host has prepared, on a context that is only for such copies.
    uint32_t (*BltOnContext)(HostHandle device, HostHandle context, const DxxContextBltRecord* blit){};
    /// Says whether the context's next commands work on protected surfaces. Commands in the wrong mode have
    /// no effect.
    uint32_t (*SetContextMode)(HostHandle device, const DxxContextMode* mode){};
    /// Makes a synchronisation object, whose value begins with 0.
    uint32_t (*CreateSyncObject)(HostHandle device, DxxSyncObject* syncObject){};
    /// Sets the object to a value once the context's earlier commands are done.
    uint32_t (*SignalSyncObject)(HostHandle device, const DxxSyncSignal* signal){};
    /// Waits on the CPU until the object has reached a value.
    uint32_t (*WaitSyncObject)(HostHandle device, const DxxSyncWait* wait, uint32_t syncObject){};
    uint32_t (*DestroySyncObject)(HostHandle device, uint32_t syncObject){};
    /// Makes a fence for an engine whose fences the library counts itself.
    uint32_t (*RegisterEngine)(HostHandle device, const DxxEngineRegistration* registration,
                               DxxCreatedObject* registered){};
    uint32_t (*UnregisterEngine)(HostHandle device, const DxxObjectRecord* registration){};
    /// Maps pieces of memory to a range of GPU addresses.
    uint32_t (*MapRange)(HostHandle device, const DxxRangeMapping* mapping, uint32_t count){};
    /// Passes on hints about an engine's next work.
    uint32_t (*SendEngineValues)(HostHandle device, const DxxEngineValues* values){};
    Unused unused43[3]{};
};
static_assert(sizeof(DxxRuntimeCallbacks) == 368);
static_assert(offsetof(DxxRuntimeCallbacks, AllocateMemory) == 48);
static_assert(offsetof(DxxRuntimeCallbacks, CreateResource) == 80);
static_assert(offsetof(DxxRuntimeCallbacks, AddAllocationRef) == 160);
static_assert(offsetof(DxxRuntimeCallbacks, Blt) == 208);
static_assert(offsetof(DxxRuntimeCallbacks, QueryContext) == 224);
static_assert(offsetof(DxxRuntimeCallbacks, SendEngineValues) == 336);

/// What the host passes to `MmdDxxCreateDevice`.
struct DxxDeviceArgs {
    uint32_t size = 504;  ///< bytes of the record as the host knows it
    uint32_t reserved4[3]{};
    HostHandle device = 0;   ///< the host's handle for the device: first argument of each callback
    HostHandle context = 0;  ///< handle of the host's own graphics context, which the library shares
    DxxRuntimeCallbacks callbacks;
    /// Describes the GPU, with `recordB`; neither may be null.
    const HostAdapterRecordA* recordA = nullptr;
    const HostAdapterRecordB* recordB = nullptr;
    uint64_t reserved416[11]{};
};
static_assert(sizeof(DxxDeviceArgs) == 504);
static_assert(offsetof(DxxDeviceArgs, recordA) == 400);

/// The library's entries, whose first argument is the `device` field. The library leaves entries without a
/// name as they are.
struct DxxFunctionTable {
    using Unused = void (*)();
    /// Returns the bytes that the host has to reserve for an object's ticket.
    using PrivateSize = uint32_t (*)(DxxDevice* device, const void* description);

    uint32_t size = 1064;  ///< bytes of the table as the host knows it
    uint32_t reserved4 = 0;
    DxxDevice* device = nullptr;
    Unused unused16{};
    void (*DestroyDevice)(DxxDevice* device){};

    /// Makes the library's half of a resource, before the host allocates memory.
    uint32_t (*CreateResource)(DxxDevice* device, const DxxResourceArguments* arguments,
                               DxxResourceResult* result){};
    void (*DestroyResource)(DxxDevice* device, Ticket resource){};
    /// Makes the library's half of a slice, and says how much memory it needs.
    uint32_t (*OpenSlice)(DxxDevice* device, const DxxSliceArguments* arguments, DxxSliceResult* result){};
    void (*DestroySlice)(DxxDevice* device, Ticket resource, uint32_t slice){};
    /// Reports where the memory of a slice lies from now on.
    uint32_t (*SetSliceLayout)(DxxDevice* device, const DxxSliceLayout* layout){};
    /// Notices about a resource or a slice, of which the library needs nothing. They return 1.
    std::array<uint32_t (*)(DxxDevice* device, const void* record), 3> NotifyResource{};
    /// Gives an application access to a surface that the host can't map itself, such as a decoded picture.
    /// These two return 1 if the host has to do it.
    uint32_t (*LockResource)(DxxDevice* device, const DxxLockArguments* arguments, DxxLockedMemory* memory){};
    uint32_t (*UnlockResource)(DxxDevice* device, const DxxLockArguments* arguments){};
    /// Lists the events that the library handles.
    uint32_t (*GetSupportedEvents)(DxxDevice* device, const void* reserved, DxxEventList* list){};
    /// Reports an event: event_records.h.
    uint32_t (*PostEvent)(DxxDevice* device, const DxxEvent* event, DxxEmptyAnswer* answer){};
    /// The host begins or ends its own use of a resource. Returns 1 if the library has nothing to do.
    uint32_t (*NotifyResourceUse)(DxxDevice* device, const DxxResourceNotice* notice,
                                  DxxEmptyAnswer* answer){};
    Unused unused136{};
    /// Always refused: no GPU has queries of the kind that the host asks for.
    uint32_t (*CreateQuery)(DxxDevice* device, DxxQueryArguments* arguments){};
    void (*DestroyQuery)(DxxDevice* device, Ticket query){};
    /// Begins a query whether earlier GPU work is done. Always returns 1.
    uint32_t (*BeginQuery)(DxxDevice* device, Ticket query){};
    /// Returns how many queries of the device still run.
    uint32_t (*EndQuery)(DxxDevice* device, Ticket query){};
    uint32_t (*GetQueryData)(DxxDevice* device, const DxxQueryData* data, DxxEmptyAnswer* answer){};
    Unused unused184[2]{};

    /// What the GPU can decode. The entries from here to `GetDecoderBufferInfo` leave their last argument as
    /// it is if they don't know the profile or the index.
    void (*GetDecoderProfileCount)(DxxDevice* device, uint32_t* count){};
    void (*GetDecoderProfile)(DxxDevice* device, uint32_t index, Guid* profile){};
    /// Writes 1 if the decoder's targets can have the DXGI format, else 0.
    void (*CheckDecoderFormat)(DxxDevice* device, const Guid* profile, uint32_t format,
                               uint32_t* supported){};
    void (*GetDecoderConfigCount)(DxxDevice* device, const DxxDecoderDescription* description,
                                  uint32_t* count){};
    void (*GetDecoderConfig)(DxxDevice* device, const DxxDecoderDescription* description, uint32_t index,
                             HostDecodeConfig* config){};
    void (*GetDecoderBufferTypeCount)(DxxDevice* device, const DxxDecoderDescription* description,
                                      uint32_t* count){};
    /// How large each kind of input buffer has to be.
    void (*GetDecoderBufferInfo)(DxxDevice* device, const DxxDecoderDescription* description, uint32_t index,
                                 DxxBufferInfo* info){};
    PrivateSize GetDecoderSize{};
    /// Also makes private devices (private_devices.h), which take their commands through `DecoderExtension`.
    uint32_t (*CreateDecoder)(DxxDevice* device, const DxxDecoderArguments* arguments, Ticket* decoder){};
    void (*DestroyDecoder)(DxxDevice* device, const Ticket* decoder){};
    uint32_t (*DecoderExtension)(DxxDevice* device, const Ticket* decoder,
                                 const DxxDecoderExtension* extension){};
    uint32_t (*DecoderBeginFrame)(DxxDevice* device, const Ticket* decoder, const DxxFrameArguments* frame){};
    uint32_t (*DecoderEndFrame)(DxxDevice* device, const Ticket* decoder){};
    /// Hands over the buffers of a picture, or of a part of it. There are three forms, for hosts that know
    /// records of other sizes.
    uint32_t (*SubmitDecoderBuffers)(DxxDevice* device, const Ticket* decoder, uint32_t count,
                                     const DxxCompressedBuffer* buffers){};

    PrivateSize GetEnumeratorSize{};
    /// Describes the video for which an application wants a processor. The other entries for enumerators say
    /// what processors can do with it, and leave their last argument as it is if there is no such enumerator.
    uint32_t (*CreateEnumerator)(DxxDevice* device, const DxxProcessorContent* content, Ticket* enumerator){};
    void (*DestroyEnumerator)(DxxDevice* device, const Ticket* enumerator){};
    /// Adds bits to `uses`: 1: the DXGI format can be an input; 2: an output.
    void (*CheckProcessorFormat)(DxxDevice* device, const Ticket* enumerator, uint32_t format,
                                 uint32_t* uses){};
    void (*GetProcessorCaps)(DxxDevice* device, const Ticket* enumerator, DxxProcessorCaps* caps){};
    void (*GetRateConversion)(DxxDevice* device, const Ticket* enumerator, uint32_t index,
                              DxxRateConversion* conversion){};
    /// Describes one of three rate conversions: none, five frames for two pictures, two frames for one.
    void (*GetCustomRate)(DxxDevice* device, const Ticket* enumerator, uint32_t index, uint32_t rate,
                          DxxCustomRate* custom){};
    void (*GetFilterRange)(DxxDevice* device, const Ticket* enumerator, uint32_t filter,
                           DxxFilterRange* range){};

    PrivateSize GetProcessorSize{};
    /// Makes a video processor. What the entries below set holds for all its blits. They do nothing if there
    /// is no such processor, and call a feature enabled only if `enable` is 1.
    uint32_t (*CreateProcessor)(DxxDevice* device, const DxxProcessorArguments* arguments, Ticket* processor,
                                HostHandle hostHandle){};
    void (*DestroyProcessor)(DxxDevice* device, const Ticket* processor){};
    /// The part of the output that frames fill; else all of it.
    void (*SetTargetRect)(DxxDevice* device, const Ticket* processor, int32_t enable, const HostRect* rect){};
    /// The colour where no stream lies: red, green, blue and alpha, or Y, Cb, Cr and alpha, from 0 to 1. It
    /// is in the target's colours: on HDR targets it isn't converted.
    void (*SetBackground)(DxxDevice* device, const Ticket* processor, int32_t isYuv, const float* color){};
    /// Colours of the output, as Direct3D 11's bits; null changes nothing.
    void (*SetOutputColorBits)(DxxDevice* device, const Ticket* processor, const uint32_t* bits){};
    /// Ignored.
    void (*SetAlphaFill)(DxxDevice* device, const Ticket* processor, uint32_t mode, uint32_t stream){};
    /// Frames are reduced to this size before they are scaled to the output.
    void (*SetConstriction)(DxxDevice* device, const Ticket* processor, int32_t enable, DxxSize size){};
    /// The output has a picture for each eye, in two slices.
    void (*SetStereoOutput)(DxxDevice* device, const Ticket* processor, int32_t enable){};
    /// Requests of capability providers: `kind` is `private_device::kCapabilityProvider`, and `data` a record
    /// of capability_provider.h.
    uint32_t (*SetOutputExtension)(DxxDevice* device, const Ticket* processor, const Guid* kind,
                                   uint32_t size, void* data){};
    /// Returns the function that is registered as capability provider with a table.
    uint32_t (*GetOutputExtension)(DxxDevice* device, const Ticket* processor, const Guid* kind,
                                   uint32_t size, void* data){};
    /// 0: progressive; 1: interlaced, the upper field is shown first; 2: the lower field is shown first.
    void (*SetFrameFormat)(DxxDevice* device, const Ticket* processor, uint32_t stream, uint32_t format){};
    void (*SetColorBits)(DxxDevice* device, const Ticket* processor, uint32_t stream, const uint32_t* bits){};
    /// With `repeats` 1, pictures are repeated instead of interpolated if there are more frames than
    /// pictures. The other arguments are ignored.
    void (*SetOutputRate)(DxxDevice* device, const Ticket* processor, uint32_t stream, uint32_t rate,
                          int32_t repeats, const uint32_t* custom){};
    void (*SetSourceRect)(DxxDevice* device, const Ticket* processor, uint32_t stream, int32_t enable,
                          const HostRect* rect){};
    void (*SetDestinationRect)(DxxDevice* device, const Ticket* processor, uint32_t stream, int32_t enable,
                               const HostRect* rect){};
    /// Translucency of a stream, from 0 to 1. A stream without it hides what lies below, even if its pixels
    /// have an alpha. Colours mustn't be premultiplied.
    void (*SetAlpha)(DxxDevice* device, const Ticket* processor, uint32_t stream, int32_t enable,
                     float alpha){};
    void (*IgnoredPalette)(){};
    void (*IgnoredAspectRatio)(){};
    /// Pixels whose luma lies between `low` and `high` (0 to 1) are transparent.
    void (*SetLumaKey)(DxxDevice* device, const Ticket* processor, uint32_t stream, int32_t enable, float low,
                       float high){};
    /// How a stream's pictures hold both views: 1 side by side, 2 one above the other, 3 in separate
    /// pictures. `flip` and `offset` are ignored.
    void (*SetStereoFormat)(DxxDevice* device, const Ticket* processor, uint32_t stream, int32_t enable,
                            uint32_t format, int32_t leftIsFirst, int32_t baseIsFirst, uint32_t flip,
                            int32_t offset){};
    /// With 1 the library may improve the stream with the features that the user has chosen; until then it
    /// doesn't. The user's brightness, contrast, hue and saturation always apply.
    /// Some features look at later pictures, and so delay the video: stabilisation by one to six pictures,
    /// as the user has chosen (usually two); noise reduction, sharpening and contrast in one program by one;
    /// and by one more if it is interlaced and comes without its next picture. No entry reports the delay.
    /// Each stream has its own: streams that must stay in step leave this off.
    /// Slides aren't delayed, and neither is a picture after a seek or a break of at least 1/4 s: pictures
    /// that were still to be shown are dropped. So a player that loops never shows the last pictures, and an
    /// application that renders a video has to send it without breaks, however slowly.
    /// Stabilisation stops while the device also has a decoder for another video or photo: an application
    /// that renders a video decodes others on another device. It also enlarges each stream about its own
    /// centre, so streams that show parts of one video leave this off.
    /// A picture from another decoder than the last one begins another video, and features that compare
    /// pictures start again with it. So an application that makes a video of photos decodes all of them with
    /// one decoder: otherwise noise reduction and stabilisation have no effect.
    void (*SetAutoProcessing)(DxxDevice* device, const Ticket* processor, uint32_t stream, int32_t enable){};
    /// Colour controls of a video: 0 brightness, 1 contrast, 2 hue, 3 saturation, in steps of
    /// `GetFilterRange`. RGB streams ignore them; a translucent black layer darkens these.
    void (*SetFilter)(DxxDevice* device, const Ticket* processor, uint32_t stream, uint32_t filter,
                      int32_t enable, int32_t level){};
    /// Always refused.
    std::array<uint32_t (*)(), 2> StreamExtension{};
    /// Composes a frame of the streams, the lowest first. Where the host keeps protected pictures apart,
    /// frames with a protected stream only arrive on protected outputs.
    /// `frame` is the position in the video, in pictures at the enumerator's output rate, and jumps when the
    /// video does; else a stabilised video that is paused after a seek may show the old scene. While a
    /// picture that the application has drawn itself is shown again, it keeps the number that it came with
    /// (0, 0, 0, 3, 3, 5 for 24 pictures a second at 60 Hz): with a new number it counts as the next picture,
    /// and the video isn't stabilised. Only interpolated frames each have their own number. The number holds
    /// for all streams; if they are at different positions, it may count frames instead.
    uint32_t (*BlitProcessor)(DxxDevice* device, const Ticket* processor, const Ticket* outputView,
                              uint32_t frame, uint32_t count, const DxxProcessorStream* streams){};

    PrivateSize GetOutputViewSize{};
    uint32_t (*CreateOutputView)(DxxDevice* device, const DxxOutputViewArguments* arguments, Ticket* view){};
    void (*DestroyOutputView)(DxxDevice* device, const Ticket* view){};
    PrivateSize GetInputViewSize{};
    uint32_t (*CreateInputView)(DxxDevice* device, const DxxInputViewArguments* arguments, Ticket* view,
                                HostHandle hostHandle){};
    void (*DestroyInputView)(DxxDevice* device, const Ticket* view){};
    PrivateSize GetProcessorOutputViewSize{};
    uint32_t (*CreateProcessorOutputView)(DxxDevice* device, const DxxProcessorOutputViewArguments* arguments,
                                          Ticket* view, HostHandle hostHandle){};
    void (*DestroyProcessorOutputView)(DxxDevice* device, const Ticket* view){};
    void (*Ignored656)(){};
    Unused unused664[19]{};

    /// Copies the decoder's ticket to `handle`.
    uint32_t (*GetDecoderHandle)(DxxDevice* device, const Ticket* decoder, Ticket* handle){};
    Unused unused824{};
    /// Clockwise, in units of 90 degrees. Pictures can't be mirrored.
    void (*SetRotation)(DxxDevice* device, const Ticket* processor, uint32_t stream, int32_t enable,
                        uint32_t quarters){};
    Unused unused840[3]{};
    uint32_t (*SubmitDecoderBuffers56)(DxxDevice* device, const Ticket* decoder, uint32_t count,
                                       const DxxCompressedBuffer56* buffers){};
    /// Answers further queries about decoders. `kind` is the `kKind` of the record.
    void (*GetDecoderCaps)(DxxDevice* device, uint32_t kind, uint32_t size, void* record){};
    /// Tells whether a video keeps its look on such an output. If not, it is shown all the same, but HDR may
    /// look grey. Also says no for 8-bit video on 10-bit outputs, though GPUs that support HDR show it
    /// correctly.
    void (*CheckColorConversion)(DxxDevice* device, const Ticket* enumerator,
                                 DxxColorConversion* conversion){};
    /// The decoder scales or converts the next pictures.
    uint32_t (*SetDecoderOutputFormat)(DxxDevice* device, const Ticket* decoder, const void* ignored,
                                       const DxxOutputDescription* description, uint32_t colorSpace){};
    uint32_t (*DecoderNotImplemented)(){};
    void (*Ignored904)(){};
    /// Colour space of the output, as a DXGI number.
    void (*SetOutputColorSpace)(DxxDevice* device, const Ticket* processor, uint32_t space){};
    /// Colour space of a stream, as a DXGI number. On HDR targets, SDR video is converted with the transfer
    /// function of cameras, and SDR graphics with that of displays, so the same dark grey is brighter in a
    /// video. Translucent layers are blended in the target's values: half transparent white is darker on HDR
    /// targets than on others.
    void (*SetColorSpace)(DxxDevice* device, const Ticket* processor, uint32_t stream, uint32_t space){};
    void (*Ignored928)(){};
    /// Always allows all three optimisations that applications can ask about.
    uint32_t (*GetBehaviourHints)(DxxDevice* device, const Ticket* processor, uint32_t width, uint32_t height,
                                  uint32_t format, uint32_t count, const DxxProcessorStream* streams,
                                  uint32_t* hints){};
    Unused unused944{};
    /// HDR metadata of the display: `type` 1 with a `DxxLightData`; others reset it. An HDR display without
    /// metadata counts as one of 500 nits.
    void (*SetOutputLightData)(DxxDevice* device, const Ticket* processor, uint32_t type, uint32_t size,
                               const void* data){};
    /// The same for a stream: the display on which it was mastered.
    void (*SetLightData)(DxxDevice* device, const Ticket* processor, uint32_t stream, uint32_t type,
                         uint32_t size, const void* data){};
    /// As `DecoderBeginFrame`, with further buffers for the engine.
    uint32_t (*DecoderBeginFrameWithBuffers)(DxxDevice* device, const Ticket* decoder,
                                             const DxxFrameWithBuffers* frame){};
    uint32_t (*SubmitDecoderBuffers64)(DxxDevice* device, const Ticket* decoder, uint32_t count,
                                       const DxxCompressedBuffer64* buffers){};
    Unused unused984[10]{};
};
static_assert(sizeof(DxxFunctionTable) == 1064);
static_assert(offsetof(DxxFunctionTable, SetSliceLayout) == 64);
static_assert(offsetof(DxxFunctionTable, LockResource) == 96);
static_assert(offsetof(DxxFunctionTable, GetDecoderProfileCount) == 200);
static_assert(offsetof(DxxFunctionTable, SubmitDecoderBuffers) == 304);
static_assert(offsetof(DxxFunctionTable, CreateProcessor) == 384);
static_assert(offsetof(DxxFunctionTable, SetLumaKey) == 528);
static_assert(offsetof(DxxFunctionTable, BlitProcessor) == 576);
static_assert(offsetof(DxxFunctionTable, GetOutputViewSize) == 584);
static_assert(offsetof(DxxFunctionTable, CreateProcessorOutputView) == 640);
static_assert(offsetof(DxxFunctionTable, SetRotation) == 832);
static_assert(offsetof(DxxFunctionTable, SetLightData) == 960);
static_assert(offsetof(DxxFunctionTable, GetDecoderHandle) == 816);
static_assert(offsetof(DxxFunctionTable, GetDecoderCaps) == 872);
static_assert(offsetof(DxxFunctionTable, DecoderNotImplemented) == 896);
static_assert(offsetof(DxxFunctionTable, DecoderBeginFrameWithBuffers) == 968);

}  // namespace mmd

/// Makes a device for a Direct3D 11 host, on an adapter of its own, and fills in as many entries as fit into
/// `table->size` bytes. Returns 0 or an error code of host_result.h. If the device can't be made, at most the
/// entries for resources, events and queries are filled in.
MMD_EXPORT uint32_t MmdDxxCreateDevice(const mmd::DxxDeviceArgs* args, mmd::DxxFunctionTable* table);
