/*
 * Distributes a picture's slices over calls that respect a limit on bytes and one on slice
 * records. It walks the slice records, gathers data and new records for the current call, and
 * closes that call when the next part has no room. Closing moves both gathered buffers into the
 * call and leaves them empty for the next.
 */
#include "simulator/player/split_calls.h"

#include <algorithm>
#include <cstring>

#include "mmd/picture_records.h"

namespace sim {

std::vector<PictureBuffers> SplitCalls(const PictureBuffers& picture, size_t mostBytes, size_t mostSlices) {
    using Slice = mmd::HostShortSlice;
    // The picture must contain both kinds of buffer, as the search results are used unchecked.
    const ByteList& bitstream = std::ranges::find(picture, BufferKind::Bitstream, &PictureBuffer::kind)->data;
    const ByteList& control =
        std::ranges::find(picture, BufferKind::SliceControl, &PictureBuffer::kind)->data;
    std::vector<PictureBuffers> calls(1);
    for (const PictureBuffer& buffer : picture) {
        const bool isSplit = buffer.kind == BufferKind::Bitstream || buffer.kind == BufferKind::SliceControl;
        // Buffers other than the two split ones go into the first call only.
        if (!isSplit) calls[0].push_back(buffer);
    }

    ByteList data, records;
    const auto finishCall = [&] {
        calls.back().push_back({BufferKind::Bitstream, std::exchange(data, {})});
        calls.back().push_back({BufferKind::SliceControl, std::exchange(records, {})});
    };
    for (size_t at = 0; at + sizeof(Slice) <= control.size(); at += sizeof(Slice)) {
        Slice slice;
        std::memcpy(&slice, &control[at], sizeof slice);
        ByteView rest = ByteView(bitstream).subspan(slice.location, slice.bytes);
        // `mostBytes` must be above 0, or no pass would shorten `rest`. A slice of 0 bytes gets no
        // record.
        for (bool isStart = true; !rest.empty(); isStart = false) {
            const bool isFull = data.size() == mostBytes || records.size() == mostSlices * sizeof(Slice);
            // A slice moves whole to a new call if it doesn't fit behind others, so only one
            // larger than `mostBytes` is cut. With 100 bytes, slices of 60, 50 and 250 give calls
            // of 60, 50, 100, 100 and 50, the last three marked start, middle and end.
            if (isFull || (isStart && !data.empty() && data.size() + rest.size() > mostBytes)) {
                finishCall();
                calls.emplace_back();
            }
            const ByteView part = rest.first(std::min(rest.size(), mostBytes - data.size()));
            rest = rest.subspan(part.size());
            // Locations count from the start of this call's data, not of the picture's.
            const Slice record{.location = static_cast<uint32_t>(data.size()),
                               .bytes = static_cast<uint32_t>(part.size()),
                               .chopping = static_cast<uint16_t>(isStart && rest.empty() ? Slice::kWhole
                                                                 : isStart               ? Slice::kStart
                                                                 : rest.empty()          ? Slice::kEnd
                                                                                         : Slice::kMiddle)};
            const ByteView bytes = std::as_bytes(std::span(&record, 1));
            records.insert(records.end(), bytes.begin(), bytes.end());
            data.insert(data.end(), part.begin(), part.end());
        }
    }
    finishCall();
    return calls;
}

}  // namespace sim
