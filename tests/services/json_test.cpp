#include <gtest/gtest.h>
#include <limits>

#include "services/json_reader.h"
#include "services/json_rpc_client.h"
#include "services/json_writer.h"

namespace mmd::json_test {
namespace {

TEST(JsonWriter, WritesNestedObjectsAndArrays) {
    JsonWriter writer;
    writer.BeginObject();
    writer.WriteKey("a");
    writer.WriteInt(-1);
    writer.WriteKey("list");
    writer.BeginArray();
    writer.WriteBool(true);
    writer.BeginArray();
    writer.End();
    writer.BeginObject();
    writer.WriteKey("b");
    writer.WriteString("\t\"/\\\x01\xE9x");  // other control characters and those beyond ASCII are left out
    writer.End();
    writer.End();
    writer.End();
    EXPECT_EQ(writer.Text(), R"({"a":-1,"list":[true,[],{"b":"\t\"\/\\x"}]})");
}

TEST(JsonWriter, LeavesOutTokensThatWouldMakeTheTextInvalid) {
    JsonWriter writer;
    writer.End();                  // left out: nothing has begun
    writer.WriteKey("no object");  // left out
    writer.BeginObject();
    writer.WriteInt(1);  // left out: a key has to come first
    writer.WriteKey("a");
    writer.WriteKey("b");  // left out: the value of "a" has to come first
    writer.WriteInt(2);
    writer.End();
    writer.WriteInt(3);  // left out: the text is complete
    EXPECT_EQ(writer.Text(), R"({"a":2})");
}

TEST(JsonWriter, WritesAllDigitsOfDoublesAndZeroForNonFiniteOnes) {
    const std::pair<double, const char*> cases[] = {
        {1, "1"},
        {0.1, "0.10000000000000001"},
        {1.55e-05, "1.5500000000000001e-05"},
        {std::numeric_limits<double>::quiet_NaN(), "0"},
        {-std::numeric_limits<double>::infinity(), "0"},
    };
    JsonWriter writer;
    for (const auto& [value, text] : cases) {
        writer.Reset();
        writer.WriteDouble(value);
        EXPECT_EQ(writer.Text(), text);
    }
}

TEST(JsonReader, ReadsKeysAndValuesInOrderAndSkipsNestedOnes) {
    JsonReader reader(" { \"a\\n\" : 12 , \"skip\" : [1.5e3, {\"x\":[null,true]}, []], \"b\":\"\\u\\\"\" } ");
    ASSERT_TRUE(reader.BeginObject());
    EXPECT_EQ(reader.NextKey(), "a\n");
    EXPECT_EQ(reader.ReadInt(), 12);
    EXPECT_EQ(reader.NextKey(), "skip");
    EXPECT_TRUE(reader.SkipValue());
    EXPECT_EQ(reader.NextKey(), "b");
    EXPECT_EQ(reader.PeekType(), JsonReader::Type::String);
    EXPECT_EQ(reader.ReadString(), "u\"");
    EXPECT_FALSE(reader.NextKey());
    EXPECT_TRUE(reader.EndObject());
    EXPECT_EQ(reader.PeekType(), JsonReader::Type::None);
}

/// Whether the text is accepted as the tool's answer to the report with this id.
bool IsAnswer(std::string_view text, int32_t id) {
    JsonReader reader(text);
    return JsonRpcClient::CheckResponse(reader, id);
}

TEST(JsonRpcClient, AcceptsOnlyResultsWithTheIdOfItsReport) {
    constexpr std::string_view kAnswer = R"({"jsonrpc":"2.0","more":[{}],"id":7,"result":{"a":1}})";
    JsonReader reader(kAnswer);
    ASSERT_TRUE(JsonRpcClient::CheckResponse(reader, 7));
    EXPECT_TRUE(reader.BeginObject()) << "the reader stands at the result";
    EXPECT_FALSE(IsAnswer(kAnswer, 8));
    EXPECT_FALSE(IsAnswer(R"({"jsonrpc":"1.0","id":7,"result":1})", 7));
    EXPECT_FALSE(IsAnswer(R"({"jsonrpc":"2.0","id":"7","result":1})", 7));
    EXPECT_FALSE(IsAnswer(R"({"jsonrpc":"2.0","error":{"code":-3,"message":"no"},"id":7})", 7));
    // Reading must end, however the text is truncated or garbled.
    for (size_t length = 0; length < kAnswer.size(); ++length) {
        IsAnswer(kAnswer.substr(0, length), 7);
        for (const char letter : {'"', '[', '{', ']', 't', ' '}) {
            std::string garbled(kAnswer);
            garbled[length] = letter;
            IsAnswer(garbled, 7);
        }
    }
    EXPECT_FALSE(IsAnswer("{\"x\":" + std::string(100'000, '['), 7));
}

}  // namespace
}  // namespace mmd::json_test
