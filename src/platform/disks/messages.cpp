/*
 * Moves one packet over a socket, together with at most one open descriptor. The descriptor
 * travels as control data, for which the kernel makes a new number in the receiving process.
 * Neither function judges the content: callers compare the returned length with the size they
 * expect.
 */
#include "platform/disks/messages.h"

#include <cstring>

#include <sys/socket.h>

namespace tessaro::platform {
namespace {

// Room for one descriptor: the kernel closes what else someone sends.
union uDescriptorRoom {
    // Never read; it aligns the bytes for the header that is written into them.
    cmsghdr alignment;
    char bytes[CMSG_LEN(sizeof(int))];
};

} // namespace

void SendPacket(int socket, std::span<const std::byte> packet, int descriptor)
{
    iovec content{const_cast<std::byte *>(packet.data()), packet.size()};
    msghdr message{};
    message.msg_iov = &content;
    message.msg_iovlen = 1;
    uDescriptorRoom room{};
    if (descriptor >= 0) {
        message.msg_control = room.bytes;
        message.msg_controllen = sizeof(room.bytes);
        cmsghdr *head = CMSG_FIRSTHDR(&message);
        head->cmsg_level = SOL_SOCKET;
        head->cmsg_type = SCM_RIGHTS;
        head->cmsg_len = CMSG_LEN(sizeof(int));
        std::memcpy(CMSG_DATA(head), &descriptor, sizeof(int));
    }
    // A closed far end must not kill the process with SIGPIPE. The asker learns of a failure by
    // getting no answer.
    sendmsg(socket, &message, MSG_NOSIGNAL);
}

ssize_t ReceivePacket(int socket, std::span<std::byte> packet, int &descriptor)
{
    iovec room{packet.data(), packet.size()};
    uDescriptorRoom descriptorRoom{};
    msghdr message{};
    message.msg_iov = &room;
    message.msg_iovlen = 1;
    message.msg_control = descriptorRoom.bytes;
    message.msg_controllen = sizeof(descriptorRoom.bytes);
    // MSG_TRUNC gives the packet's real length even when it did not fit, so one that is too long
    // cannot pass for a whole message.
    const ssize_t length = recvmsg(socket, &message, MSG_CMSG_CLOEXEC | MSG_TRUNC);
    const cmsghdr *head = length < 0 ? nullptr : CMSG_FIRSTHDR(&message);
    // Overwrites the sender's number, which came inside the packet and is meaningless here.
    descriptor = -1;
    if (head != nullptr && head->cmsg_type == SCM_RIGHTS && head->cmsg_len == CMSG_LEN(sizeof(int)))
        std::memcpy(&descriptor, CMSG_DATA(head), sizeof(int));
    return length;
}

} // namespace tessaro::platform
