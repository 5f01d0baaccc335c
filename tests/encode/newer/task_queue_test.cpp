#include <gtest/gtest.h>

#include "encode/newer/engine/encode_task_queue.h"
#include "support/failing_heap.h"

namespace mmd::task_queue_test {
namespace {

/// An engine with space for the outputs of some tasks, which returns two outputs for each.
struct Engine {
    size_t space = 2;              ///< number of tasks
    Status answer = Status::Ok;    ///< to submissions
    std::vector<uint32_t> sent{};  ///< numbers of the submitted tasks
    uint32_t finished = 0;         ///< number of the last finished task
};

/// An output: one of the two parts of a picture.
struct Piece {
    uint32_t picture = 0, part = 0;
    friend bool operator==(const Piece&, const Piece&) = default;
};

/// A task of the queue. Unready ones fail before they get a place in it, broken ones when their commands are
/// finished.
class Task {
public:
    enum class Kind { Picture, Unready, Broken };
    using Output = Piece;

    explicit Task(Engine& engine) : engine_(engine) { ++alive; }
    ~Task() { --alive; }
    Task(const Task&) = delete;
    Task& operator=(const Task&) = delete;

    Status Prepare(uint32_t number, Kind kind) {
        sequence = number;
        kind_ = kind;
        part_ = 0;
        return kind == Kind::Unready ? Status::Failed : Status::Ok;
    }
    Status Finish() { return kind_ == Kind::Broken ? Status::OutOfMemory : Status::Ok; }
    bool MayDispatch(std::span<const std::unique_ptr<Task>> inFlight) const {
        return inFlight.size() < engine_.space;
    }
    TaskProgress PollOutput(Piece& piece) {
        if (part_ == 2) return TaskProgress::Done;
        if (engine_.finished < sequence) return TaskProgress::Waiting;
        piece = {sequence, part_++};  // the first or the second output
        return TaskProgress::Output;
    }
    bool IsIdle() const { return engine_.finished >= sequence; }
    void Release() { ++released; }

    uint32_t sequence = 0;
    static inline int alive = 0, released = 0;

private:
    Engine& engine_;
    Kind kind_{};
    uint32_t part_ = 0;
};

/// A queue with its pool of tasks, which submits to `engine`.
struct Session {
    Status Submit(Task::Kind kind = Task::Kind::Picture) {
        auto task = pool.Take(kind);
        return task ? queue.Submit(std::move(task)) : Status::Busy;
    }
    /// Fetches the outputs that are ready.
    std::vector<Piece> Take() {
        std::vector<Piece> pieces;
        for (Piece piece; queue.Poll(piece) == TaskProgress::Output;) pieces.push_back(piece);
        return pieces;
    }

    Engine engine;
    EncodeTaskPool<Task> pool{[this] { return std::make_unique<Task>(engine); }};
    EncodeTaskQueue<Task> queue{pool, [this](Task& task) {
                                    if (engine.answer == Status::Ok) engine.sent.push_back(task.sequence);
                                    return engine.answer;
                                }};
};

/// Four tasks for an engine that has space for two.
TEST(EncodeTaskQueue, ReturnsOutputsInOrderAndSubmitsWaitingTasks) {
    Session session;
    for (int i = 0; i < 4; ++i) ASSERT_EQ(session.Submit(), Status::Ok);
    EXPECT_EQ(session.engine.sent, (std::vector<uint32_t>{1, 2})) << "the engine has space for two";
    EXPECT_TRUE(session.Take().empty());
    // Finished tasks make space for those that wait.
    session.engine.finished = 3;
    EXPECT_EQ(session.Take(), (std::vector<Piece>{{1, 0}, {1, 1}, {2, 0}, {2, 1}, {3, 0}, {3, 1}}));
    EXPECT_EQ(session.engine.sent, (std::vector<uint32_t>{1, 2, 3, 4}));
    session.engine.finished = 4;  // else the queue would wait for the last task when it is destroyed
}

/// Tasks can fail before they are queued, while their commands are written, or when these are submitted.
TEST(EncodeTaskQueue, ReturnsNoOutputOfTasksThatWereRefused) {
    Session session;
    EXPECT_EQ(session.Submit(Task::Kind::Unready), Status::Busy);
    EXPECT_EQ(session.Submit(Task::Kind::Broken), Status::OutOfMemory);
    session.engine.answer = Status::Failed;
    EXPECT_EQ(session.Submit(), Status::Failed);
    session.engine.answer = Status::Ok;
    EXPECT_TRUE(session.Take().empty());
    EXPECT_TRUE(session.engine.sent.empty());

    // A task that already waits for space isn't affected when a later one is refused.
    session.engine.space = 0;
    ASSERT_EQ(session.Submit(), Status::Ok);  // waits
    session.engine.space = 2;
    session.engine.answer = Status::Failed;
    EXPECT_EQ(session.Submit(), Status::Failed);
    session.engine.answer = Status::Ok;
    session.engine.finished = 10;
    // Its number is 3, after the broken task and the one whose submission failed.
    EXPECT_EQ(session.Take(), (std::vector<Piece>{{3, 0}, {3, 1}}));
}

/// Whichever allocation fails, accepted tasks are returned completely and in order, and no others.
TEST(EncodeTaskQueue, ReturnsEachAcceptedTaskWhenAnAllocationFails) {
    bool isMissing = true;  // memory for an allocation
    for (size_t nth = 1; isMissing; ++nth) {
        SCOPED_TRACE(testing::Message() << "allocation " << nth);
        Session session;
        std::vector<Piece> expected, pieces;
        expected.reserve(20);
        pieces.reserve(20);
        {
            const FailingHeap heap(nth);
            for (uint32_t picture = 1; picture <= 6; ++picture) {
                // Like `Session::Submit`, but notes the number of the task.
                auto task = session.pool.Take(Task::Kind::Picture);
                const uint32_t number = task ? task->sequence : 0;
                try {
                    if (!task || session.queue.Submit(std::move(task)) != Status::Ok) continue;
                } catch (const std::bad_alloc&) {
                    continue;
                }
                // The task is accepted. The engine finishes all before it.
                expected.insert(expected.end(), {{number, 0}, {number, 1}});
                session.engine.finished = number - 1;
                for (Piece piece; session.queue.Poll(piece) == TaskProgress::Output;) pieces.push_back(piece);
            }
            isMissing = heap.HasFailed();
        }
        session.engine.finished = 10;
        for (const Piece& piece : session.Take()) pieces.push_back(piece);
        EXPECT_EQ(pieces, expected);
    }
}

/// Twenty tasks are pending when the session stops. If the library waited for each of them, the application
/// would look hung.
TEST(EncodeTaskQueue, ReleasesAllTasksOfAHungEngineAfterOneTimeout) {
    Task::alive = Task::released = 0;
    {
        Session session;
        session.engine.space = 30;
        for (int i = 0; i < 20; ++i) ASSERT_EQ(session.Submit(), Status::Ok);
        const int64_t start = platform::Ticks();
        session.queue.Reset();
        // A single timeout takes one second.
        EXPECT_LT(platform::Ticks() - start, 3 * platform::kTicksPerSecond)
            << "the queue waits for each task";
        EXPECT_EQ(Task::released, 20);
        EXPECT_EQ(Task::alive, 16) << "the pool keeps so many tasks to use them again";
    }
    EXPECT_EQ(Task::alive, 0);
}

}  // namespace
}  // namespace mmd::task_queue_test
