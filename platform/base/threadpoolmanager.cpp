/*
 * Runs the tasks of a call on a fixed set of worker threads and on the calling thread. Each call
 * puts its tasks in a batch, queues it and wakes workers; all of them draw task numbers from one
 * atomic counter. The caller works too and then waits until the last task has ended, so nested
 * calls finish even when every worker is busy.
 */
#include "platform/base/threadpoolmanager.h"

#include <algorithm>
#include <atomic>
#include <exception>
#include <utility>

#include "platform/base/ovlog.h"

namespace orvane {

FuncTask::FuncTask(int begin, int end, Function function) : mBegin(begin), mEnd(end), mFunction(std::move(function)) {}

void FuncTask::Run(int threadIndex, int begin, int end) { mFunction(threadIndex, begin, end); }

void FuncTask::Run(int threadIndex) { mFunction(threadIndex, mBegin, mEnd); }

// The tasks of one call. Workers may still hold it when the call has returned; then no task is left to take.
struct ThreadPoolManager::Batch {
    explicit Batch(const std::vector<std::unique_ptr<Task>>& tasks)
        : tasks(tasks.data()), count(static_cast<int>(tasks.size())) {}

    bool RunNext() {
        // Late threads push the counter past count; those numbers are refused without touching the
        // tasks.
        const int index = next.fetch_add(1, std::memory_order_relaxed);
        if (index >= count) return false;
        try {
            // The thread index a task sees is its own number in the batch, so no two tasks of a
            // call share one.
            tasks[index]->Run(index);
        } catch (const std::exception& error) {
            OVLog::m_instance.WriteTextLog(0, "Task dropped: %s", error.what());
        } catch (...) {
            OVLog::m_instance.WriteTextLog(0, "Task dropped");
        }
        // A failed task counts as ended too, or the caller would wait for ever. The lock also
        // makes the task's writes visible to the caller.
        std::lock_guard lock(mutex);
        if (++ended == count) allEnded.notify_one();
        return true;
    }
    bool HasNext() const { return next.load(std::memory_order_relaxed) < count; }
    void WaitForAll() {
        std::unique_lock lock(mutex);
        allEnded.wait(lock, [this] { return ended == count; });
    }

    // Points into the caller's vector, which outlives every use because the caller waits for all
    // tasks.
    const std::unique_ptr<Task>* tasks;
    const int count;
    std::atomic<int> next{0};
    std::mutex mutex;
    std::condition_variable allEnded;
    int ended = 0;
};

ThreadPoolManager& ThreadPoolManager::Instance() {
    static ThreadPoolManager instance;
    return instance;
}

ThreadPoolManager::ThreadPoolManager() {
    // Leaves one processor to the caller: 8 give 7 workers, while 1, or an unknown number given as
    // 0, gives one.
    const unsigned workers = std::max(1u, std::max(1u, std::thread::hardware_concurrency()) - 1);
    for (unsigned i = 0; i < workers; ++i) mWorkers.emplace_back([this] { Work(); });
}

ThreadPoolManager::~ThreadPoolManager() {
    {
        std::lock_guard lock(mMutex);
        mIsEnding = true;
    }
    mChanged.notify_all();
    for (std::thread& worker : mWorkers) worker.join();
}

void ThreadPoolManager::Work() {
    for (;;) {
        std::shared_ptr<Batch> batch;
        {
            std::unique_lock lock(mMutex);
            mChanged.wait(lock, [this] { return mIsEnding || !mBatches.empty(); });
            if (mIsEnding) return;
            batch = mBatches.front();
            // A used-up batch is removed under the same lock that read it, so no other batch can
            // be popped by mistake.
            if (!batch->HasNext()) {
                mBatches.pop_front();
                continue;
            }
        }
        while (batch->RunNext()) {
        }
    }
}

// The first slices take one item more when the division leaves a rest: 10 items for 3 threads give
// 0 to 4, 4 to 7 and 7 to 10, with end excluded.
void ThreadPoolManager::GetTaskBeginEndId(int index, int threadCount, int itemCount, int& begin, int& end) {
    threadCount = std::max(threadCount, 1);
    itemCount = std::max(itemCount, 0);
    const int share = itemCount / threadCount, longerSlices = itemCount % threadCount;
    begin = std::min(index * share + std::min(index, longerSlices), itemCount);
    end = std::min(begin + share + (index < longerSlices ? 1 : 0), itemCount);
}

void ThreadPoolManager::ExecuteOpencvParalTasks(const std::vector<std::unique_ptr<Task>>& tasks) {
    if (tasks.empty()) return;
    const auto batch = std::make_shared<Batch>(tasks);
    if (tasks.size() > 1) {
        {
            std::lock_guard lock(mMutex);
            mBatches.push_back(batch);
        }
        // The caller takes a task itself, so one worker fewer than there are tasks is enough.
        for (size_t i = 1; i < std::min(tasks.size(), mWorkers.size() + 1); ++i) mChanged.notify_one();
    }
    while (batch->RunNext()) {
    }
    batch->WaitForAll();
}

}  // namespace orvane
