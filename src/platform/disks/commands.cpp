/*
 * Hands SCSI and NVMe commands to a drive through ioctl and turns the outcome into plain values.
 * SCSI failures on the way to the drive come back in the answer's error, while a status from the
 * drive itself is passed on for the caller to judge. The NVMe side gives either a full page or
 * nothing.
 */
#include "platform/disks/commands.h"

#include <algorithm>
#include <cerrno>

#include <linux/nvme_ioctl.h>
#include <scsi/sg.h>
#include <sys/ioctl.h>

namespace tessaro::platform {
namespace {

// Of a command that the drive did not answer; 0 when it did.
int TransportError(const sg_io_hdr &io)
{
    constexpr int kNoConnection = 1, kTimeOut = 3, kDriverTimeOut = 6;
    if (io.host_status == kNoConnection)
        return ENODEV;
    // Only the low four bits hold the driver's code: 0x16 counts as 6.
    if (io.host_status == kTimeOut || (io.driver_status & 15) == kDriverTimeOut)
        return ETIMEDOUT;
    // A status other than 0 means that the drive did answer, so it goes to the caller and not into
    // EIO.
    return io.host_status != 0 && io.status == 0 ? EIO : 0;
}

} // namespace

sScsiAnswer SendScsi(int device, const sScsiRequest &request)
{
    sScsiAnswer answer;
    sg_io_hdr io = {};
    io.interface_id = 'S';
    io.cmdp = const_cast<uint8_t *>(request.command.data());
    io.cmd_len = static_cast<uint8_t>(request.command.size());
    io.sbp = answer.sense.data();
    io.mx_sb_len = static_cast<uint8_t>(answer.sense.size());
    io.timeout = request.timeout * 1000;
    // As at most one of the two is filled, the sum is the size of that one.
    const size_t length = request.fromDrive.size() + request.toDrive.size();
    io.dxfer_len = static_cast<unsigned>(length);
    io.dxfer_direction = SG_DXFER_NONE;
    if (!request.fromDrive.empty()) {
        io.dxfer_direction = SG_DXFER_FROM_DEV;
        io.dxferp = request.fromDrive.data();
    } else if (!request.toDrive.empty()) {
        io.dxfer_direction = SG_DXFER_TO_DEV;
        io.dxferp = const_cast<uint8_t *>(request.toDrive.data());
    }

    // The fields that TransportError reads are filled in only when the ioctl succeeds.
    const int error = ioctl(device, SG_IO, &io) == 0 ? TransportError(io) : errno;
    if (error != 0) {
        answer.error = {error, std::system_category()};
        return answer;
    }
    answer.status = io.status;
    answer.senseLength = io.sb_len_wr;
    // resid is what was left over: 512 asked for with 476 left makes 36. It is held between 0 and
    // length, so the subtraction cannot wrap.
    answer.transferred = length - std::min(length, static_cast<size_t>(std::max(io.resid, 0)));
    return answer;
}

std::vector<uint8_t> ReadNvmePage(int device, eNvmePage page)
{
    constexpr uint8_t kGetLogPage = 0x02, kIdentify = 0x06;
    constexpr uint32_t kHealthLog = 2, kAllNamespaces = UINT32_MAX;

    std::vector<uint8_t> answer(page == eNvmePage::Health ? 512 : 4096);
    nvme_admin_cmd command = {};
    command.addr = reinterpret_cast<uintptr_t>(answer.data());
    command.data_len = static_cast<uint32_t>(answer.size());
    command.timeout_ms = 10000;
    if (page == eNvmePage::Health) {
        command.opcode = kGetLogPage;
        command.nsid = kAllNamespaces;
        // The upper half takes the count of four-byte words less one: 512 bytes give 127.
        command.cdw10 = kHealthLog | (command.data_len / 4 - 1) << 16;
    } else {
        // Fails on a device that is no NVMe namespace, before any command is sent.
        const int ownNamespace = ioctl(device, NVME_IOCTL_ID);
        if (ownNamespace < 0)
            return {};
        command.opcode = kIdentify;
        command.nsid = page == eNvmePage::Namespace ? static_cast<uint32_t>(ownNamespace) : 0;
        command.cdw10 = page == eNvmePage::Controller ? 1 : 0;
    }
    // The result can also be positive, as the drive's own status, so anything but 0 is a failure.
    if (ioctl(device, NVME_IOCTL_ADMIN_CMD, &command) != 0)
        return {};
    return answer;
}

} // namespace tessaro::platform
