/*
 * Reads from several members of an array at once. ReadRequests sorts the requests by member, hands
 * each list to that member's node through PostRead and waits for all the answers. A node has room
 * for a single task, so the next one may be posted only when the last answer is ready.
 */
#include "io/raid/node_pool.h"

#include "base/guards/guarded_call.h"
#include "base/job.h"
#include "io/disk_wait.h"

#include <future>

namespace tessaro {

class cIONodePool::cIONode : public cJob {
public:
    ~cIONode() override { Stop(); }

    // The answer becomes ready however the work ends. Without a thread to be had, the caller does the work.
    std::future<void> PostRead(std::function<void()> work)
    {
        task_ = std::packaged_task<void()>([work = std::move(work)] { GuardedCall(work); });
        std::future<void> done = task_.get_future();
        if (IsRunning() || Start())
            posted_.Signal();
        else
            task_();
        return done;
    }

protected:
    int Run() override
    {
        // The task is moved out before it runs. Its answer lets the caller post the next one,
        // which would otherwise overwrite a task still in use.
        while (posted_.Wait())
            std::exchange(task_, {})();
        return 0;
    }

private:
    cSignal posted_;
    std::packaged_task<void()> task_;
};

cIONodePool::cIONodePool() = default;
cIONodePool::~cIONodePool() = default;

void cIONodePool::ReadRequests(std::span<sIORequest> requests, const cRead &read)
{
    cJob::IsCurrentStopRequested(); // as every read does; those below run in other jobs

    std::map<int32_t, std::vector<sIORequest *>> ofMember;
    for (sIORequest &request : requests)
        ofMember[request.member].push_back(&request);

    std::vector<std::future<void>> reads;
    for (const auto &[member, itsRequests] : ofMember) {
        std::unique_ptr<cIONode> &node = nodes_[member];
        if (!node)
            node = std::make_unique<cIONode>();
        // Current() is evaluated here, on the caller's thread, and put in force on the node's.
        reads.push_back(node->PostRead([&read, &list = itsRequests, disks = cDiskWait::Current()] {
            const cDiskWait::cScope asTheCaller(disks);
            for (sIORequest *request : list)
                read(*request);
        }));
    }
    // The tasks refer to read and to the lists in ofMember, which must outlive them.
    for (const std::future<void> &one : reads)
        one.wait();
}

} // namespace tessaro
