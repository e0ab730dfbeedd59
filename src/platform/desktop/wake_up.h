// How other threads wake the desktop's thread. There is one for the whole process, so that a thread may ask
// whether or not a desktop is open.

#pragma once

#include <atomic>
#include <mutex>

namespace tessaro::platform {

class cWakeUp {
public:
    static cWakeUp &Get();

    // False when it is open already, or the machine has no descriptor left.
    bool Open();
    void Close();

    // False when it is not open.
    bool Ask();
    // Whether anybody has asked since the last Take.
    bool IsAsked() const { return isAsked_; }
    bool Take() { return isAsked_.exchange(false); }

    // Readable after Ask and Signal, until Rest.
    int Descriptor() const { return descriptor_; }
    void Signal() const; // for signal handlers too
    void Rest() const;

private:
    std::mutex mutex_; // opening and closing
    std::atomic<int> descriptor_ = -1;
    std::atomic<bool> isAsked_ = false;
};

} // namespace tessaro::platform
