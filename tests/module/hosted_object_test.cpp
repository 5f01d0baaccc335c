#include "module/hosted_object.h"

#include <gtest/gtest.h>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "module/library_entry.h"

namespace mmd::hosted_object_test {
namespace {

class ObjectsCreatedByTheHost : public testing::Test {
protected:
    ObjectsCreatedByTheHost() { ProcessAttach(); }
    ~ObjectsCreatedByTheHost() override { ProcessDetach(); }

    /// An object that adds its name to `ended` when it is destroyed. If it refers to another one, that one is
    /// destroyed first.
    struct Letter : HostedObject {
        Letter(char letter, std::string& diary) : name(letter), ended(diary) {}
        ~Letter() override {
            HostedObjects::Take<Letter>(other.GetTicket());
            ended += name;
        }

        bool MustEndFirst() const override { return hasWorker; }

        const char name;
        bool hasWorker = false;  ///< a thread of the object's own may use others, so it must end before them
        std::string& ended;
        Ref<Letter> other;
    };
    struct Number : HostedObject {};

    Letter& Add(char name) { return *Find<Letter>(objects.Add(std::make_unique<Letter>(name, ended))); }

    std::string ended;
    HostedObjects objects;
};

TEST_F(ObjectsCreatedByTheHost, AreDestroyedNewestFirstTogetherWithTheirDevice) {
    // The objects of a device end with `EndAll`, except for those that the library has taken over.
    const Ref<Letter> a = &Add('a');
    Add('b').other = a;
    Add('c');
    const Ticket ticket = a.GetTicket();
    EXPECT_EQ(Find<Letter>(ticket), a.Get());
    EXPECT_EQ(Find<Number>(ticket), nullptr) << "of another kind";

    auto own = HostedObjects::Take<Letter>(ticket);
    ASSERT_TRUE(own);
    EXPECT_FALSE(HostedObjects::Take<Letter>(ticket)) << "the library has already taken the object over";
    objects.EndAll();
    // b would have destroyed a first, but a belongs to the library now.
    EXPECT_EQ(ended, "cb");
    EXPECT_TRUE(a);
    own.reset();
    EXPECT_FALSE(a);
    EXPECT_FALSE(HostedObjects::Take<Letter>(ticket));

    // An object may destroy a newer one, and one with a worker thread ends before all others.
    Add('d').other = &Add('e');
    objects.EndAll();
    EXPECT_EQ(ended, "cbaed");

    Add('f').hasWorker = true;
    Add('g');
    objects.EndAll();
    EXPECT_EQ(ended, "cbaedfg") << "the worker thread of f might still use g";
}

TEST_F(ObjectsCreatedByTheHost, AreNeverFoundByHandlesOfDestroyedObjects) {
    constexpr size_t kObjects = 3000;
    std::set<Ticket> old;
    // Each round reuses the places of the objects from the round before.
    for (int round = 0; round < 3; ++round) {
        std::vector<Number> numbers(kObjects);
        for (const Ticket ticket : old) ASSERT_EQ(Find<Number>(ticket), nullptr);
        for (Number& number : numbers) {
            ASSERT_TRUE(old.insert(number.GetTicket()).second);
            ASSERT_EQ(Find<Number>(number.GetTicket()), &number);
        }
    }
    // Handles that the library has never given out.
    for (const uint64_t word : {uint64_t{0}, uint64_t{1}, uint64_t{1} << 32 | UINT32_MAX, UINT64_MAX}) {
        EXPECT_EQ(Find<Number>(Ticket{word}), nullptr) << word;
    }
}

TEST_F(ObjectsCreatedByTheHost, CanBeCreatedAndDestroyedOnSeveralThreads) {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([this] {
            for (int round = 0; round < 2000; ++round) {
                const Ticket ticket = objects.Add(std::make_unique<Number>());
                EXPECT_TRUE(Find<Number>(ticket));
                EXPECT_TRUE(HostedObjects::Take<Number>(ticket));
                EXPECT_FALSE(Find<Number>(ticket));
            }
        });
    }
}

}  // namespace
}  // namespace mmd::hosted_object_test
