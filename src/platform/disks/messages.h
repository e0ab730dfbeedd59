// What the program and its helper say to each other. The helper, tessaro-disks, has the rights to open disks,
// which the program lacks; it has no other way in than the socket that is its descriptor 0.
//
// A question is one packet on that socket. It brings an end of a socket pair of its own, on which the answer
// comes: so nothing has to be matched, and a disk that hangs holds up only who asked for it. No answer is a
// refusal.

#pragma once

#include "platform/disks/commands.h"

namespace tessaro::platform {

struct sDiskQuestion {
    enum eKind : uint32_t {
        kOpen,          // the answer brings the open device
        kOpenPastCache, // the same, past the system's cache
        kSendScsi,
        kReadNvmePage,
    };

    int descriptor = -1; // where the answer is to go
    eKind kind = kOpen;
    uint64_t device = 0; // the number of a disk or volume
    eNvmePage page = eNvmePage::Controller;
    std::array<uint8_t, 16> command{}; // of SCSI, with zeros behind it
};

struct sDiskAnswer {
    int descriptor = -1; // of the device, only for reading
    int error = 0;       // as errno has it
    uint8_t status = 0;
    uint8_t senseLength = 0;
    std::array<uint8_t, 32> sense{};
    uint32_t length = 0; // of what the drive sent
    std::array<uint8_t, 4096> data{};
};

void SendPacket(int socket, std::span<const std::byte> packet, int descriptor);
ssize_t ReceivePacket(int socket, std::span<std::byte> packet, int &descriptor);

// The descriptor of a message goes with it, unless it is negative, and arrives as the number that the
// receiver has for it.
template <class Message> void Send(int socket, const Message &message)
{
    SendPacket(socket, std::as_bytes(std::span(&message, 1)), message.descriptor);
}

// Waits for a message, and answers the length that it had: 0 when the other end is closed.
template <class Message> ssize_t Receive(int socket, Message &message)
{
    return ReceivePacket(socket, std::as_writable_bytes(std::span(&message, 1)), message.descriptor);
}

} // namespace tessaro::platform
