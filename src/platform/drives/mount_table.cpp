#include "platform/drives/mount_table.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <sstream>
#include <utility>

namespace tessaro::platform {
namespace {

enum class eServer { Unix, Any };
using sNetworkType = std::pair<std::string_view, eServer>;
constexpr sNetworkType kNetworkTypes[] = {
    {"9p", eServer::Any}, // which virtual machines use, too
    {"afs", eServer::Unix},
    {"beegfs", eServer::Unix},
    {"ceph", eServer::Unix},
    {"cifs", eServer::Any},
    {"coda", eServer::Unix},
    {"lustre", eServer::Unix},
    {"nfs", eServer::Unix},
    {"nfs4", eServer::Unix},
    {"smb3", eServer::Any},
    {"vboxsf", eServer::Any},
    {"virtiofs", eServer::Any},
    {"fuse.sshfs", eServer::Unix},
    {"fuse.s3fs", eServer::Unix},
    {"fuse.ceph-fuse", eServer::Unix},
    {"fuse.glusterfs", eServer::Unix},
    {"fuse.gvfsd-fuse", eServer::Any},
    {"fuse.kio-fuse", eServer::Any},
    {"fuse.vmhgfs-fuse", eServer::Any},
};

bool IsFromWeb(std::string_view source)
{
    return source.starts_with("http://") || source.starts_with("https://");
}

constexpr int kNone = -1;

struct sEntry {
    int id = kNone;
    int parent = kNone; // the mount that holds its folder
    sMount mount;
};

// Whether its path leads to it. The kernel enters the mounts on a path one by one, each in the one before.
bool IsReachable(const sEntry &entry, const std::vector<sEntry> &table)
{
    const sEntry *at = nullptr;
    for (;;) {
        const sEntry *next = nullptr;
        for (const sEntry &each : table)
            if (each.parent == (at ? at->id : kNone) && IsInside(entry.mount.path, each.mount.path) &&
                (!next || each.mount.path.size() <= next->mount.path.size()))
                next = &each;
        if (!next)
            return at == &entry;
        at = next;
    }
}

} // namespace

std::string sMount::Option(std::string_view name) const
{
    std::istringstream list(options);
    for (std::string option; std::getline(list, option, ',');)
        if (option.starts_with(name) && option.substr(name.size()).starts_with('='))
            return Unescape(option.substr(name.size() + 1), "\\", 3, 8);
    return {};
}

bool sMount::IsOnNetwork() const
{
    return IsFromWeb(source) || std::ranges::count(kNetworkTypes, type, &sNetworkType::first) != 0;
}

bool sMount::MayBeOfWindows() const
{
    return IsFromWeb(source) || std::ranges::count(kNetworkTypes, sNetworkType(type, eServer::Any)) != 0;
}

bool sMount::IsInMemory() const { return type == "tmpfs" || type == "ramfs"; }

bool sMount::HoldsShares() const { return type == "fuse.gvfsd-fuse"; }

sMount sMount::ShareWith(std::string_view pathInside) const
{
    const size_t name = path.size() + 1;
    if (pathInside.size() <= name)
        return *this;
    sMount share = *this;
    share.path = pathInside.substr(0, pathInside.find('/', name));
    share.source = share.path.substr(name);
    share.device += '/' + share.source;
    return share;
}

std::vector<sMount> ReadMountTable(const std::string &file)
{
    std::vector<sEntry> table;
    std::ifstream lines(file);
    for (std::string line; std::getline(lines, line);) {
        // 36 35 98:0 /root /path rw,noatime master:1 - type source options
        std::istringstream fields(line);
        std::string skipped;
        sEntry entry;
        sMount &mount = entry.mount;
        fields >> entry.id >> entry.parent >> mount.device >> skipped >> mount.path;
        while (fields >> skipped && skipped != "-") {
        }
        fields >> mount.type >> mount.source >> mount.options;
        mount.path = Unescape(mount.path, "\\", 3, 8);
        mount.source = Unescape(mount.source, "\\", 3, 8);
        table.push_back(std::move(entry));
    }
    for (sEntry &entry : table) // the first has a parent that is not listed, or itself
        if (entry.parent == entry.id || std::ranges::count(table, entry.parent, &sEntry::id) == 0)
            entry.parent = kNone;

    std::vector<sMount> mounts;
    for (const sEntry &entry : table)
        if (IsReachable(entry, table))
            mounts.push_back(entry.mount);
    // Below a changed root, the kernel does not name it.
    if (std::ranges::count(mounts, "/", &sMount::path) == 0)
        mounts.insert(mounts.begin(),
                      {.device = "0:0", .path = "/", .type = {}, .source = {}, .options = {}});
    return mounts;
}

std::string Unescape(std::string_view text, std::string_view mark, size_t digits, int base)
{
    std::string plain;
    for (size_t at = 0; at < text.size(); ++at) {
        const std::string number(text.substr(std::min(text.size(), at + mark.size()), digits));
        if (text.substr(at).starts_with(mark) && number.size() == digits) {
            plain += static_cast<char>(std::strtol(number.c_str(), nullptr, base));
            at += mark.size() + digits - 1;
        } else {
            plain += text[at];
        }
    }
    return plain;
}

bool IsInside(std::string_view path, std::string_view folder)
{
    return path.starts_with(folder) &&
           (path.size() == folder.size() || path[folder.size()] == '/' || folder.ends_with('/'));
}

} // namespace tessaro::platform
