// Those who put a computer to sleep when nobody touches it, on a bus of their own:
//
//   const cSleepers sleepers("org.gnome.SessionManager");
//   const platform::cAwake awake;
//   EXPECT_TRUE(Eventually([&] { return sleepers.AreHeld(); }));

#pragma once

#include "support/temporary_folder.h"

#include <gtest/gtest.h>
#include <mutex>
#include <thread>
#include <vector>

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <systemd/sd-bus.h>
#include <unistd.h>

namespace tessaro {

// Plays both the bus and the services behind it on one Unix socket. A thread answers the calls and
// keeps a descriptor for each lock it grants; the test's thread counts those whose other end is
// still open.
class cSleepers {
public:
    // The service by which the desktop is to be asked. Without one nobody ever answers anything.
    explicit cSleepers(std::string desktop)
        : desktop_(std::move(desktop)), socket_(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0))
    {
        sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
        const std::string path = folder_ / "bus";
        // One byte less than there is room for, so the path keeps its final zero.
        path.copy(address.sun_path, sizeof address.sun_path - 1);
        EXPECT_EQ(bind(socket_, reinterpret_cast<sockaddr *>(&address), sizeof address), 0);
        EXPECT_EQ(listen(socket_, 8), 0);
        // Both buses lead to the same socket, which listens by now, so clients can connect at
        // once.
        for (const char *bus : kBuses)
            setenv(bus, ("unix:path=" + path).c_str(), 1);
        // Without the thread, connections still queue at the socket, but their calls stay
        // unanswered.
        if (!desktop_.empty())
            thread_ = std::thread([this] { Serve(); });
    }
    ~cSleepers()
    {
        for (const char *bus : kBuses)
            unsetenv(bus);
        // Makes the blocked accept4 fail, which ends Serve. The socket is closed after the join,
        // so the thread cannot meet its number in another use.
        shutdown(socket_, SHUT_RDWR);
        if (thread_.joinable())
            thread_.join();
        close(socket_);
        for (const int lock : locks_)
            close(lock);
    }

    // By the machine's lock and the desktop's, and no others.
    bool AreHeld() const { return CountLocks() == 2; }
    bool AreFree() const { return CountLocks() == 0; }

private:
    static constexpr const char *kBuses[] = {"DBUS_SYSTEM_BUS_ADDRESS", "DBUS_SESSION_BUS_ADDRESS"};

    // A lock is something that hangs up when its owner lets it go.
    long CountLocks() const
    {
        const std::lock_guard guard(mutex_);
        return std::ranges::count_if(locks_, [](int lock) {
            // A poll that answers 0 saw no hang-up, so the lock is held. A pipe reports POLLHUP
            // without being asked; a socket needs POLLRDHUP.
            pollfd state{lock, POLLRDHUP, 0};
            return poll(&state, 1, 0) == 0;
        });
    }
    int Add(int lock)
    {
        const std::lock_guard guard(mutex_);
        locks_.push_back(lock);
        // A positive answer tells sd-bus that the call is dealt with.
        return 1;
    }

    // Whoever has the lock of a connection asks for nothing more there.
    void Serve()
    {
        for (int peer = 0; (peer = accept4(socket_, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
            // Read without the mutex, since no other thread adds locks.
            const size_t before = locks_.size();
            sd_bus *bus = nullptr;
            sd_bus_new(&bus);
            sd_bus_set_fd(bus, peer, peer);
            sd_bus_set_server(bus, 1, {});
            // Needed to pass the pipe's end to the caller.
            sd_bus_negotiate_fds(bus, 1);
            sd_bus_add_filter(bus, nullptr, OnCall, this);
            sd_bus_start(bus);
            // Ends with the first lock granted or when the peer is gone; the next client waits in
            // the queue until then.
            while (locks_.size() == before && sd_bus_process(bus, nullptr) >= 0)
                sd_bus_wait(bus, 10'000);
            // Sends the queued reply before it closes. The descriptor in locks_ still watches the
            // peer.
            sd_bus_flush_close_unref(bus);
        }
    }

    static int OnCall(sd_bus_message *call, void *self, sd_bus_error *)
    {
        return static_cast<cSleepers *>(self)->Answer(call);
    }
    int Answer(sd_bus_message *call)
    {
        const std::string service = sd_bus_message_get_destination(call);
        if (sd_bus_message_is_method_call(call, "org.freedesktop.DBus", "Hello"))
            return sd_bus_reply_method_return(call, "s", ":1.1");
        if (service == "org.freedesktop.login1") {
            const char *what = nullptr;
            sd_bus_message_read(call, "s", &what);
            EXPECT_STREQ(what, "sleep:idle");
            int ends[2];
            EXPECT_EQ(pipe2(ends, O_CLOEXEC), 0);
            sd_bus_reply_method_return(call, "h", ends[1]);
            // The message carries its own duplicate. Were this one left open, the pipe would never
            // hang up.
            close(ends[1]);
            return Add(ends[0]);
        }
        // Adds no lock, so Serve goes on and the caller can ask for another service on this
        // connection.
        if (service != desktop_)
            return sd_bus_reply_method_errorf(call, SD_BUS_ERROR_SERVICE_UNKNOWN, "no such service");
        if (service == "org.gnome.SessionManager") {
            const char *text = nullptr;
            uint32_t window = 0;
            uint32_t flags = 0;
            sd_bus_message_read(call, "susu", &text, &window, &text, &flags);
            EXPECT_EQ(flags, 4u) << "sleep";
        }
        sd_bus_reply_method_return(call, "u", 1);
        // The reply is a mere number, so the lock lasts as long as the connection; the duplicate
        // outlives the bus object that Serve closes.
        return Add(fcntl(sd_bus_get_fd(sd_bus_message_get_bus(call)), F_DUPFD_CLOEXEC, 0));
    }

    const std::string desktop_;
    const cTemporaryFolder folder_;
    const int socket_;
    mutable std::mutex mutex_;
    // Grows with each lock granted. Released ones stay in it until the destructor closes them all.
    std::vector<int> locks_;
    std::thread thread_;
};

} // namespace tessaro
