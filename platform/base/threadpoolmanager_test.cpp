/*
 * Checks how items are sliced and that the pool runs each task once, also when calls are nested or
 * a task throws.
 */
#include "platform/base/threadpoolmanager.h"

#include <gtest/gtest.h>

#include <atomic>
#include <stdexcept>
#include <tuple>

namespace orvane {
namespace {

TEST(ThreadPoolManager, SlicesCoverAllItemsOnce) {
    // Covers fewer items than threads, an uneven share, a single thread, no items, and counts that
    // are raised to 1 and 0.
    for (const auto& [threads, items] : std::vector<std::pair<int, int>>{{8, 3}, {3, 10}, {1, 5}, {4, 0}, {0, -2}}) {
        int next = 0;
        for (int index = 0; index < std::max(threads, 1); ++index) {
            int begin = -1, end = -1;
            ThreadPoolManager::GetTaskBeginEndId(index, threads, items, begin, end);
            // Each slice starts where the last one ended, so there is neither a gap nor an
            // overlap.
            EXPECT_EQ(begin, next);
            EXPECT_GE(end, begin);
            next = end;
        }
        EXPECT_EQ(next, std::max(items, 0)) << threads;
    }
}

// Hands work the thread index, which is the number of the task in its batch.
std::vector<std::unique_ptr<Task>> MakeTasks(int count, const std::function<void(int)>& work) {
    std::vector<std::unique_ptr<Task>> tasks;
    for (int i = 0; i < count; ++i) {
        tasks.push_back(std::make_unique<FuncTask>(i, i + 1, [work](int thread, int, int) { work(thread); }));
    }
    return tasks;
}

TEST(ThreadPoolManager, NestedCallsEndAndEachTaskRunsOnce) {
    std::atomic<int> inner{0};
    std::vector<int> runs(100);
    ThreadPoolManager::Instance().ExecuteOpencvParalTasks(MakeTasks(100, [&](int thread) {
        // A plain int is enough, as each task writes its own element; inner is shared and has to
        // be atomic.
        ++runs[thread];
        ThreadPoolManager::Instance().ExecuteOpencvParalTasks(MakeTasks(5, [&](int) { ++inner; }));
    }));
    EXPECT_EQ(runs, std::vector<int>(100, 1));
    EXPECT_EQ(inner, 500);
}

TEST(ThreadPoolManager, FailedTaskLeavesTheOthers) {
    std::atomic<int> ended{0};
    ThreadPoolManager::Instance().ExecuteOpencvParalTasks(MakeTasks(10, [&](int thread) {
        if (thread == 3) throw std::runtime_error("broken");
        ++ended;
    }));
    // Nine of ten count up, and the exception doesn't reach the caller.
    EXPECT_EQ(ended, 9);
}

}  // namespace
}  // namespace orvane
