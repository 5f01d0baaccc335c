#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "mmd/dxx_processor_records.h"
#include "mmd/dxx_records.h"
#include "mmd/host_interface.h"

// How a Direct3D 11 host and the library work together. What host_interface.h says of threads and lifetimes
// holds here as well, for protected films beside others, too; each device has an adapter of its own.
//
// Objects. For a decoder, a processor or a view the host reserves as many bytes as the entry for its size
// tells, and passes their address: the library puts its ticket there (`Ticket*`). The address is the object's
// name in all further calls, so the bytes stay in place until the object is destroyed.
//
// Resources. For each one the host calls `CreateResource`, and for each of its slices `OpenSlice`, gives it
// memory and tells where it lies (`SetSliceLayout`), also when that changes later.
//
// Decoding. What decode_records.h says of targets, their sizes and their names holds here as well. When a
// picture ends that lacks something, such as a photo without its header, the target becomes black, and the
// answer is 0 all the same.

namespace mmd {

class DxxDevice;

/// The callbacks of a Direct3D 11 host. Each answers 0 for success, apart from the two that say otherwise.
/// The first twenty mustn't be null, though the library never calls those of them that are `Unused`.
struct DxxRuntimeCallbacks {
    using Unused = void (*)();

    uint32_t size = 368;
    uint32_t reserved4 = 0;
    uint32_t (*Escape)(HostHandle device, const DxxEscapeRecord* escape){};
    Unused required2{};
    uint32_t (*QueryDeviceState)(HostHandle device, DxxDeviceState* state){};
    Unused required4[2]{};
    uint32_t (*AllocateMemory)(HostHandle device, const DxxMemoryRequest* request, DxxMemory* memory){};
    uint32_t (*FreeMemory)(HostHandle device, const DxxMemoryRelease* release){};
    Unused required8[2]{};
    /// The host calls the library's resource entries on the way.
    uint32_t (*CreateResource)(HostHandle device, const DxxCreateRecord* record,
                               DxxCreatedSurface* created){};
    uint32_t (*DestroyResource)(HostHandle device, HostHandle resource){};
    uint32_t (*LockAllocation)(HostHandle device, const DxxLockRequest* request, DxxLockedMemory* memory,
                               uint32_t flags){};
    /// `flags` are those of the host's own call, where that led to this one.
    uint32_t (*UnlockAllocation)(HostHandle device, const DxxUnlockRequest* request, uint32_t flags,
                                 uint32_t reserved){};
    /// `data` is null, but for the context that copies use.
    uint32_t (*CreateContext)(HostHandle device, const DxxContextRequest* request, DxxCreatedObject* created,
                              const void* data){};
    uint32_t (*DestroyContext)(HostHandle device, const DxxObjectRecord* context){};
    uint32_t (*ReleaseCommandBuffer)(HostHandle device, HostHandle context){};
    /// Answers bits: with any of the lowest three, earlier buffers are gone.
    uint32_t (*PrepareCommandBuffer)(HostHandle device, HostHandle context, uint32_t dwords,
                                     uint32_t allocations){};
    /// Answers the buffer.
    void* (*GetCommandBuffer)(HostHandle device, HostHandle context, uint32_t dwords){};
    uint32_t (*CommitCommandBuffer)(HostHandle device, HostHandle context, uint32_t dwords){};
    uint32_t (*AddAllocationRef)(HostHandle device, const DxxAllocationRef* reference){};

    Unused unused21[5]{};
    /// These two also get the library's names of the surfaces, and the part to fill as it was asked for.
    uint32_t (*Blt)(HostHandle device, const DxxBltRecord* blit, Ticket destination, Ticket source){};
    uint32_t (*ColorFill)(HostHandle device, const DxxFillRecord* fill, Ticket surface,
                          const std::array<float, 4>* edges){};
    uint32_t (*QueryContext)(HostHandle device, const DxxContextQuery* query, DxxContextInfo* info){};
    Unused unused29[2]{};
    uint32_t (*MakeResident)(HostHandle device, const DxxResidency* residency){};
    uint32_t (*Evict)(HostHandle device, const DxxResidency* residency){};
    uint32_t (*BltOnContext)(HostHandle device, HostHandle context, const DxxContextBltRecord* blit){};
    uint32_t (*SetContextMode)(HostHandle device, const DxxContextMode* mode){};
    uint32_t (*CreateSyncObject)(HostHandle device, DxxSyncObject* syncObject){};
    uint32_t (*SignalSyncObject)(HostHandle device, const DxxSyncSignal* signal){};
    uint32_t (*WaitSyncObject)(HostHandle device, const DxxSyncWait* wait, uint32_t syncObject){};
    uint32_t (*DestroySyncObject)(HostHandle device, uint32_t syncObject){};
    uint32_t (*RegisterEngine)(HostHandle device, const DxxEngineRegistration* registration,
                               DxxCreatedObject* registered){};
    uint32_t (*UnregisterEngine)(HostHandle device, const DxxObjectRecord* registration){};
    uint32_t (*MapRange)(HostHandle device, const DxxRangeMapping* mapping, uint32_t count){};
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

struct DxxDeviceArgs {
    uint32_t size = 504;
    uint32_t reserved4[3]{};
    /// The host's name for the device, the first argument of every callback.
    HostHandle device = 0;
    /// The host's own context for graphics.
    HostHandle context = 0;
    DxxRuntimeCallbacks callbacks;
    const HostAdapterRecordA* recordA = nullptr;
    const HostAdapterRecordB* recordB = nullptr;
    uint64_t reserved416[11]{};
};
static_assert(sizeof(DxxDeviceArgs) == 504);
static_assert(offsetof(DxxDeviceArgs, recordA) == 400);

/// The library's entries. Places that it leaves alone have no name.
struct DxxFunctionTable {
    using Unused = void (*)();
    /// The bytes that the host reserves for its handle of an object.
    using PrivateSize = uint32_t (*)(DxxDevice* device, const void* description);

    uint32_t size = 1064;
    uint32_t reserved4 = 0;
    DxxDevice* device = nullptr;
    Unused unused16{};
    void (*DestroyDevice)(DxxDevice* device){};

    uint32_t (*CreateResource)(DxxDevice* device, const DxxResourceArguments* arguments,
                               DxxResourceResult* result){};
    void (*DestroyResource)(DxxDevice* device, Ticket resource){};
    uint32_t (*OpenSlice)(DxxDevice* device, const DxxSliceArguments* arguments, DxxSliceResult* result){};
    void (*DestroySlice)(DxxDevice* device, Ticket resource, uint32_t slice){};
    uint32_t (*SetSliceLayout)(DxxDevice* device, const DxxSliceLayout* layout){};
    /// Notices about a resource or a slice. Their records tell more than the library needs.
    std::array<uint32_t (*)(DxxDevice* device, const void* record), 3> NotifyResource{};
    uint32_t (*LockResource)(DxxDevice* device, const DxxLockArguments* arguments, DxxLockedMemory* memory){};
    uint32_t (*UnlockResource)(DxxDevice* device, const DxxLockArguments* arguments){};
    uint32_t (*GetSupportedEvents)(DxxDevice* device, const void* reserved, DxxEventList* list){};
    uint32_t (*PostEvent)(DxxDevice* device, const DxxEvent* event, DxxEmptyAnswer* answer){};
    uint32_t (*NotifyResourceUse)(DxxDevice* device, const DxxResourceNotice* notice,
                                  DxxEmptyAnswer* answer){};
    Unused unused136{};
    uint32_t (*CreateQuery)(DxxDevice* device, DxxQueryArguments* arguments){};
    void (*DestroyQuery)(DxxDevice* device, Ticket query){};
    uint32_t (*BeginQuery)(DxxDevice* device, Ticket query){};
    uint32_t (*EndQuery)(DxxDevice* device, Ticket query){};
    uint32_t (*GetQueryData)(DxxDevice* device, const DxxQueryData* data, DxxEmptyAnswer* answer){};
    Unused unused184[2]{};

    /// What the GPU decodes. The questions below are about these profiles: of others they tell nothing.
    void (*GetDecoderProfileCount)(DxxDevice* device, uint32_t* count){};
    void (*GetDecoderProfile)(DxxDevice* device, uint32_t index, Guid* profile){};
    void (*CheckDecoderFormat)(DxxDevice* device, const Guid* profile, uint32_t format,
                               uint32_t* supported){};
    void (*GetDecoderConfigCount)(DxxDevice* device, const DxxDecoderDescription* description,
                                  uint32_t* count){};
    void (*GetDecoderConfig)(DxxDevice* device, const DxxDecoderDescription* description, uint32_t index,
                             HostDecodeConfig* config){};
    void (*GetDecoderBufferTypeCount)(DxxDevice* device, const DxxDecoderDescription* description,
                                      uint32_t* count){};
    void (*GetDecoderBufferInfo)(DxxDevice* device, const DxxDecoderDescription* description, uint32_t index,
                                 DxxBufferInfo* info){};
    PrivateSize GetDecoderSize{};
    uint32_t (*CreateDecoder)(DxxDevice* device, const DxxDecoderArguments* arguments, Ticket* decoder){};
    void (*DestroyDecoder)(DxxDevice* device, const Ticket* decoder){};
    uint32_t (*DecoderExtension)(DxxDevice* device, const Ticket* decoder,
                                 const DxxDecoderExtension* extension){};
    uint32_t (*DecoderBeginFrame)(DxxDevice* device, const Ticket* decoder, const DxxFrameArguments* frame){};
    uint32_t (*DecoderEndFrame)(DxxDevice* device, const Ticket* decoder){};
    uint32_t (*SubmitDecoderBuffers)(DxxDevice* device, const Ticket* decoder, uint32_t count,
                                     const DxxCompressedBuffer* buffers){};

    PrivateSize GetEnumeratorSize{};
    uint32_t (*CreateEnumerator)(DxxDevice* device, const DxxProcessorContent* content, Ticket* enumerator){};
    void (*DestroyEnumerator)(DxxDevice* device, const Ticket* enumerator){};
    void (*CheckProcessorFormat)(DxxDevice* device, const Ticket* enumerator, uint32_t format,
                                 uint32_t* uses){};
    void (*GetProcessorCaps)(DxxDevice* device, const Ticket* enumerator, DxxProcessorCaps* caps){};
    void (*GetRateConversion)(DxxDevice* device, const Ticket* enumerator, uint32_t index,
                              DxxRateConversion* conversion){};
    void (*GetCustomRate)(DxxDevice* device, const Ticket* enumerator, uint32_t index, uint32_t rate,
                          DxxCustomRate* custom){};
    void (*GetFilterRange)(DxxDevice* device, const Ticket* enumerator, uint32_t filter,
                           DxxFilterRange* range){};

    PrivateSize GetProcessorSize{};
    uint32_t (*CreateProcessor)(DxxDevice* device, const DxxProcessorArguments* arguments, Ticket* processor,
                                HostHandle hostHandle){};
    void (*DestroyProcessor)(DxxDevice* device, const Ticket* processor){};
    void (*SetTargetRect)(DxxDevice* device, const Ticket* processor, int32_t enable, const HostRect* rect){};
    /// In the colours that the target has: where it is HDR, nothing turns ordinary light into its light.
    void (*SetBackground)(DxxDevice* device, const Ticket* processor, int32_t isYuv, const float* color){};
    void (*SetOutputColorBits)(DxxDevice* device, const Ticket* processor, const uint32_t* bits){};
    void (*SetAlphaFill)(DxxDevice* device, const Ticket* processor, uint32_t mode, uint32_t stream){};
    void (*SetConstriction)(DxxDevice* device, const Ticket* processor, int32_t enable, DxxSize size){};
    void (*SetStereoOutput)(DxxDevice* device, const Ticket* processor, int32_t enable){};
    uint32_t (*SetOutputExtension)(DxxDevice* device, const Ticket* processor, const Guid* kind,
                                   uint32_t size, void* data){};
    uint32_t (*GetOutputExtension)(DxxDevice* device, const Ticket* processor, const Guid* kind,
                                   uint32_t size, void* data){};
    void (*SetFrameFormat)(DxxDevice* device, const Ticket* processor, uint32_t stream, uint32_t format){};
    void (*SetColorBits)(DxxDevice* device, const Ticket* processor, uint32_t stream, const uint32_t* bits){};
    void (*SetOutputRate)(DxxDevice* device, const Ticket* processor, uint32_t stream, uint32_t rate,
                          int32_t repeats, const uint32_t* custom){};
    void (*SetSourceRect)(DxxDevice* device, const Ticket* processor, uint32_t stream, int32_t enable,
                          const HostRect* rect){};
    void (*SetDestinationRect)(DxxDevice* device, const Ticket* processor, uint32_t stream, int32_t enable,
                               const HostRect* rect){};
    /// Streams without it hide what lies below them, also where their pixels have an alpha. Their
    /// colours come as they are, not multiplied by it.
    void (*SetAlpha)(DxxDevice* device, const Ticket* processor, uint32_t stream, int32_t enable,
                     float alpha){};
    void (*IgnoredPalette)(){};
    void (*IgnoredAspectRatio)(){};
    void (*SetLumaKey)(DxxDevice* device, const Ticket* processor, uint32_t stream, int32_t enable, float low,
                       float high){};
    void (*SetStereoFormat)(DxxDevice* device, const Ticket* processor, uint32_t stream, int32_t enable,
                            uint32_t format, int32_t leftIsFirst, int32_t baseIsFirst, uint32_t flip,
                            int32_t offset){};
    /// 1: the library may improve the stream as the user has chosen. It doesn't until this is said. What
    /// looks at pictures to come shows the film late: by two pictures where it is steadied, by one where a
    /// single program cleans, sharpens and adjusts it, and by one more where it is interlaced and comes
    /// without its next picture. No entry tells. Beside each other, films may have different features: those
    /// that must keep step do without. Slides aren't late, nor is what comes after a jump or a break, from
    /// 1/4 s on: what was still to come before it is left out. So who repeats a part of a film never sees its
    /// last pictures, and who renders a film hands it over without breaks, however slowly. Steadying stops
    /// while the device also has a decoder for another film or photo: who renders a film decodes others on a
    /// device of their own. Parts of one film on several outputs want 0: steadying enlarges each about its
    /// own middle, so that they no longer fit together. The brightness, contrast, hue and saturation that the
    /// user has chosen count without it, too.
    void (*SetAutoProcessing)(DxxDevice* device, const Ticket* processor, uint32_t stream, int32_t enable){};
    /// For videos: pictures in RGB keep their colours. A layer of black that lets them through darkens them.
    void (*SetFilter)(DxxDevice* device, const Ticket* processor, uint32_t stream, uint32_t filter,
                      int32_t enable, int32_t level){};
    std::array<uint32_t (*)(), 2> StreamExtension{};
    /// `frame` is the film's time, in pictures at the enumerator's output rate. Where the film jumps, it does
    /// so, too: else a steadied film that is paused may keep the old scene. A picture that the application
    /// has drawn itself keeps the number with which it came while it is shown again (0, 0, 0, 3, 3, 5 for 24
    /// pictures a second at 60 Hz): with another one it is taken for the next picture, and its film isn't
    /// steadied. Only where the processor makes frames between pictures, each of them has its own number. It
    /// holds for all streams; where their films are at different places, it may count what was shown.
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

    uint32_t (*GetDecoderHandle)(DxxDevice* device, const Ticket* decoder, Ticket* handle){};
    Unused unused824{};
    /// Clockwise. Nothing mirrors pictures.
    void (*SetRotation)(DxxDevice* device, const Ticket* processor, uint32_t stream, int32_t enable,
                        uint32_t quarters){};
    Unused unused840[3]{};
    uint32_t (*SubmitDecoderBuffers56)(DxxDevice* device, const Ticket* decoder, uint32_t count,
                                       const DxxCompressedBuffer56* buffers){};
    void (*GetDecoderCaps)(DxxDevice* device, uint32_t kind, uint32_t size, void* record){};
    /// Where it says no, films are shown all the same, but perhaps in another light: HDR looks grey then. It
    /// also says no to films of eight bits on outputs of ten, which GPUs that know HDR show as they should.
    void (*CheckColorConversion)(DxxDevice* device, const Ticket* enumerator,
                                 DxxColorConversion* conversion){};
    uint32_t (*SetDecoderOutputFormat)(DxxDevice* device, const Ticket* decoder, const void* ignored,
                                       const DxxOutputDescription* description, uint32_t colorSpace){};
    uint32_t (*DecoderNotImplemented)(){};
    void (*Ignored904)(){};
    void (*SetOutputColorSpace)(DxxDevice* device, const Ticket* processor, uint32_t space){};
    /// On HDR targets, GPU programs take the light of films from the curve of cameras, and that of pictures
    /// in RGB from the curve of displays: the same dark grey is brighter in a film. What lies over each other
    /// is mixed in the target's codes, so that white which is half transparent is darker there than
    /// elsewhere.
    void (*SetColorSpace)(DxxDevice* device, const Ticket* processor, uint32_t stream, uint32_t space){};
    void (*Ignored928)(){};
    uint32_t (*GetBehaviourHints)(DxxDevice* device, const Ticket* processor, uint32_t width, uint32_t height,
                                  uint32_t format, uint32_t count, const DxxProcessorStream* streams,
                                  uint32_t* hints){};
    Unused unused944{};
    /// An HDR display whose light isn't told counts as one of 500 nits.
    void (*SetOutputLightData)(DxxDevice* device, const Ticket* processor, uint32_t type, uint32_t size,
                               const void* data){};
    void (*SetLightData)(DxxDevice* device, const Ticket* processor, uint32_t stream, uint32_t type,
                         uint32_t size, const void* data){};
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

/// Makes a device for a Direct3D 11 host, with an adapter of its own, and hands out as much of the table as
/// the caller's `table->size` has room for. 0, or one of the host's error codes.
MMD_EXPORT uint32_t MmdDxxCreateDevice(const mmd::DxxDeviceArgs* args, mmd::DxxFunctionTable* table);
