#include <algorithm>
#include <random>

#include "compute/compute_bed.h"
#include "compute/container.h"
#include "compute/dispatch/dispatcher.h"
#include "mmd/compute_records.h"
#include "support/failing_heap.h"

namespace mmd::compute::wild_arguments_test {
namespace {

/// A command, and a letter for the kind of each of its parameters (see `Parameter`). Numbers are arbitrary,
/// handles may belong to any kind of object, and pointers are valid, as the library can't check them.
struct Command {
    uint32_t code;
    std::string_view parameters;
    bool makesObject = false;
};

enum Parameter : char {
    kHandle = 'h',  ///< an object of any kind
    kQueue = 'Q',
    kBufferOrImage = 'B',
    kWord = 'u',         ///< a 32-bit number
    kLong = 'q',         ///< a 64-bit number
    kNumbers = 'n',      ///< three numbers
    kPitch = 'p',        ///< bytes from one row of a picture in the application's memory to the next
    kMemory = 'm',       ///< the application's memory
    kFormat = 'f',       ///< of an image
    kDescription = 'd',  ///< an image's size and type
    kValue = 'v',        ///< memory that contains a handle
    kText = 's',         ///< the name of a kernel
    kWaitList = 'w',     ///< events that the command waits for, and an address for its own event
};

constexpr Command kCommands[] = {
    {ComputePlatforms::kCommand, "umm"},
    {ComputeDeviceInfo::kCommand, "huqmm"},
    {ComputeCreateQueue::kCommand, "hhq", true},
    {ComputeFlush::kCommand, "h"},
    {ComputeFinish::kCommand, "h"},
    {ComputeCreateBuffer::kCommand, "hqqm", true},
    {ComputeCreateImage::kCommand, "hqfdm", true},
    {ComputeImageFormats::kCommand, "hquumm"},
    {ComputeMemoryInfo::kCommand, "huqmm"},
    {ComputeImageInfo::kCommand, "huqmm"},
    {ComputeCreatePlane::kCommand, "hhu", true},
    {ComputeCreateFormatView::kCommand, "hhf", true},
    {ComputeCreateBufferView::kCommand, "hh", true},
    {ComputeChangeFormat::kCommand, "hf"},
    {ComputeCreateLaidOutImage::kCommand, "hqfdum", true},
    {ComputeCreateSampler::kCommand, "huuu", true},
    {ComputeSamplerInfo::kCommand, "huqmm"},
    {ComputeBuildProgram::kCommand, "h"},
    {ComputeProgramInfo::kCommand, "huqmm"},
    {ComputeCreateKernel::kCommand, "hs", true},
    {ComputeSetArgument::kCommand, "huqv"},
    {ComputeKernelInfo::kCommand, "huqmm"},
    {ComputeArgumentInfo::kCommand, "huuqmm"},
    {ComputeGroupInfo::kCommand, "hhuqmm"},
    {ComputeEventInfo::kCommand, "huqmm"},
    {ComputeEventTimes::kCommand, "huqmm"},
    {ComputeReadBuffer::kCommand, "QBuqqmw"},
    {ComputeWriteBuffer::kCommand, "QBuqqmw"},
    {ComputeFillBuffer::kCommand, "QBmqqqw"},
    {ComputeCopyBuffer::kCommand, "QBBqqqw"},
    {ComputeCopyRect::kCommand, "QBBnnnqqqqw"},
    {ComputeReadImage::kCommand, "QBunnppmw"},
    {ComputeWriteImage::kCommand, "QBunnppmw"},
    {ComputeFillImage::kCommand, "QBmnnw"},
    {ComputeCopyImage::kCommand, "QBBnnnw"},
    {ComputeCopyToBuffer::kCommand, "QBBnnqw"},
    {ComputeCopyToImage::kCommand, "QBBqnnw"},
    {ComputeMapBuffer::kCommand, "QBuqqqw", true},
    {ComputeMapImage::kCommand, "QBuqnnmmw", true},
    {ComputeUnmap::kCommand, "QBmw"},
    {ComputeRunKernel::kCommand, "hhunnnw"},
};

/// An application that has some objects of each kind, and passes them to commands at random.
class WildApplication : public ComputeBed {
public:
    explicit WildApplication(const sim::Chip& chip) : ComputeBed({.chip = chip}) {
        // `PutWild` relies on this order: the device, two queues, three buffers, three images, and a program.
        handles_ = {new Device(device)};
        Make(ComputeCreateQueue::kCommand, &context, nullptr, uint64_t{0});
        Make(ComputeCreateQueue::kCommand, &context, nullptr, uint64_t{ComputeCreateQueue::kImmediate});
        for (const uint64_t size : {uint64_t{64}, uint64_t{4096}, uint64_t{5000}})
            Make(ComputeCreateBuffer::kCommand, &context, uint64_t{0}, size, nullptr);
        constexpr ImageFormat kFormats[] = {{ChannelOrder::RGBA, ChannelType::UnormInt8},
                                            {ChannelOrder::Nv12, ChannelType::UnormInt8},
                                            {ChannelOrder::R, ChannelType::Float}};
        const ImageDesc desc{.width = 64, .height = 16};
        for (const ImageFormat& format : kFormats)
            Make(ComputeCreateImage::kCommand, &context, uint64_t{0}, &format, &desc, nullptr);
        TestContainer container(/*id=*/2);  // the code of the kernel `copyBuffer`
        container.arguments = {{.name = "source", .memory = kGlobal, .buffer = 12},
                               {.name = "target", .memory = kGlobal, .buffer = 13, .offset = 16}};
        const std::vector<std::byte> bytes = container.Pack();
        const std::byte* const binary = bytes.data();
        const uint64_t length = bytes.size();
        Make(ComputeCreateProgram::kCommand, &context, uint32_t{1}, nullptr, &length, &binary, nullptr);
    }
    ~WildApplication() {
        std::ranges::shuffle(handles_, random_);
        for (Object* const object : handles_) Release(object);
    }

    /// Sends the command with random parameters. Keeps the objects that it creates, for later commands.
    void Send(const Command& command) {
        std::array<std::byte, 256> block{};
        next_ = command.makesObject ? 8 : 4;  // bytes of the answer, an object or a status, which comes first
        used_ = 0;
        std::memset(memory_.data(), 0, 64);
        Event* event = nullptr;
        for (const char parameter : command.parameters) PutWild(block, Parameter{parameter}, &event);
        int32_t status = 0;
        if (command.makesObject) Put(block, &status);
        {
            // One of the next 40 allocations fails; 0: none.
            const FailingHeap heap(isShortOfMemory ? 1 + random_() % 40 : 0);
            ASSERT_TRUE(Dispatch(&device, command.code, &block));
        }
        if (event) handles_.push_back(event);
        Object* made = nullptr;
        if (command.makesObject) std::memcpy(&made, block.data(), sizeof(made));
        const bool isMapped =
            command.code == ComputeMapBuffer::kCommand || command.code == ComputeMapImage::kCommand;
        if (made && !isMapped) handles_.push_back(made);
        if (handles_.size() > 200) ReleaseLast();
    }

    bool isShortOfMemory = false;  // an allocation of the next command may fail

private:
    void Release(Object* object) {
        const bool isQueue = dynamic_cast<CommandQueue*>(object);
        std::array<uint64_t, 2> block{0, reinterpret_cast<uint64_t>(object)};
        Dispatch(&device, isQueue ? ComputeUse::kReleaseQueue : ComputeUse::kReleaseMemory, &block);
    }
    void ReleaseLast() {
        Release(handles_.back());
        handles_.pop_back();
    }

    /// Creates an object with valid parameters, and adds it to the handles.
    template <typename... Values>
    void Make(uint32_t code, Values... values) {
        std::array<std::byte, 256> block{};
        next_ = 8;
        (Put(block, values), ...);
        Put(block, nullptr);
        ASSERT_TRUE(Dispatch(&device, code, &block));
        std::memcpy(&handles_.emplace_back(), block.data(), sizeof(void*));
        ASSERT_TRUE(handles_.back()) << std::hex << code;
    }
    /// Adds a parameter to the block, at the next address that is aligned for it.
    template <typename T>
    void Put(std::array<std::byte, 256>& block, const T& value) {
        next_ = (next_ + alignof(T) - 1) / alignof(T) * alignof(T);
        std::memcpy(&block[next_], &value, sizeof(T));
        next_ += sizeof(T);
    }
    template <typename List>
    auto Any(const List& list) {
        return list[random_() % std::size(list)];
    }
    /// A random size or offset: mostly a small one, and often one at which calculations may overflow.
    uint64_t Number() {
        constexpr uint64_t kWild[] = {0,
                                      1,
                                      2,
                                      3,
                                      4,
                                      8,
                                      16,
                                      32,
                                      33,
                                      64,
                                      1000,
                                      4096,
                                      5000,
                                      0x7FFFFFFF,
                                      0xFFFFFFFF,
                                      uint64_t{1} << 32,
                                      ~uint64_t{0},
                                      ~uint64_t{0} - 3};
        constexpr uint64_t kSmall[] = {0, 0, 1, 1, 4, 8, 16, 64};
        return random_() % 3 == 0 ? Any(kWild) : Any(kSmall);
    }
    /// A random number for queries and flags. Queries about each kind of object have successive codes.
    uint32_t Word() {
        constexpr uint32_t kFirstCodes[] = {0x1000, 0x1020, 0x1100, 0x1110, 0x1130, 0x1140,
                                            0x1150, 0x1160, 0x1190, 0x11B0, 0x11D0, 0x1280};
        return random_() % 2 ? uint32_t(Number()) : Any(kFirstCodes) + random_() % 10;
    }
    /// Three random numbers, such as an origin or a region.
    void* Numbers() {
        auto* const numbers = &numbers_[used_++ * 3];
        for (int i = 0; i < 3; ++i) numbers[i] = Number();
        if (random_() % 2) numbers[2] = used_ % 2 == 0;  // for origins and regions of images
        return numbers;
    }

    /// Adds a random parameter of this kind. In one of 16 cases, it's null or of another kind.
    void PutWild(std::array<std::byte, 256>& block, Parameter parameter, Event** event) {
        constexpr ChannelOrder kOrders[] = {ChannelOrder::R, ChannelOrder::RGBA, ChannelOrder::Nv12,
                                            ChannelOrder{}};
        constexpr ChannelType kTypes[] = {ChannelType::UnormInt8, ChannelType::Float,
                                          ChannelType::UnsignedInt16, ChannelType{7}};
        void* const none = nullptr;
        const bool isNull = random_() % 16 == 0;
        switch (parameter) {
            case kHandle: return Put(block, isNull ? nullptr : Any(handles_));
            case kQueue:  // in most cases
                return Put(block, isNull ? Any(handles_) : handles_[1 + random_() % 2]);
            case kBufferOrImage: return Put(block, isNull ? Any(handles_) : handles_[3 + random_() % 6]);
            case kWord: return Put(block, Word());
            case kLong: return Put(block, Number());
            case kPitch: return Put(block, uint64_t{random_() % 5000});
            case kNumbers: return Put(block, isNull ? none : Numbers());
            case kMemory: return Put(block, isNull ? none : static_cast<void*>(memory_.data()));
            case kFormat:
                format_ = {Any(kOrders), Any(kTypes)};
                return Put(block, isNull ? nullptr : &format_);
            case kDescription:
                desc_ = {
                    .type = 0x10F1 + uint32_t(random_() % 5),  // images of one to three dimensions, arrays
                    .width = Number(),
                    .height = Number(),
                    .arraySize = random_() % 3,
                    .rowPitch = 0};
                return Put(block, isNull ? nullptr : &desc_);
            case kValue: value_ = Any(handles_); return Put(block, isNull ? nullptr : &value_);
            case kText: return Put(block, std::string_view("kernel").data());
            case kWaitList:
                for (Object*& handle : list_) handle = isNull ? nullptr : Any(handles_);
                for (Object*& handle : list_)
                    if (!dynamic_cast<Event*>(handle) && random_() % 8) handle = nullptr;
                const uint32_t count = list_[0] ? 1 + (list_[1] != nullptr) : 0;
                Put(block, count);
                Put(block, count != 0 ? list_.data() : nullptr);
                return Put(block, event);
        }
    }

    std::mt19937 random_{1};
    std::vector<Object*> handles_;
    size_t next_ = 0, used_ = 0;
    std::vector<std::byte> memory_ = std::vector<std::byte>(1 << 20);
    std::array<uint64_t, 64> numbers_{};
    std::array<Object*, 2> list_{};
    ImageFormat format_{};
    ImageDesc desc_{};
    Object* value_ = nullptr;
};

/// Nothing is expected of the answers. The sanitizers and the simulated GPU report what goes wrong.
TEST(ComputeDispatcher, SurvivesRandomArguments) {
    for (const sim::Chip& chip : {sim::kChip110, sim::kChip135, sim::kChip142}) {
        WildApplication application(chip);
        std::mt19937 random(2);
        for (int i = 0; i < 20000; ++i) {
            application.isShortOfMemory = i % 4 == 0;
            application.Send(kCommands[random() % std::size(kCommands)]);
        }
    }
}

}  // namespace
}  // namespace mmd::compute::wild_arguments_test
