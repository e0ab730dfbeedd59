#include "platform/confined.h"

#include <cerrno>

#include <grp.h>
#include <seccomp.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <unistd.h>

namespace tessaro::platform {
namespace {

constexpr int kSocket = 0;

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool kIsSanitized = true;
#else
constexpr bool kIsSanitized = false;
#endif

bool GiveUpRoot()
{
    constexpr uid_t kNobody = 65534;
    return geteuid() != 0 || (setgroups(0, nullptr) == 0 && setresgid(kNobody, kNobody, kNobody) == 0 &&
                              setresuid(kNobody, kNobody, kNobody) == 0);
}

// A limit that is lower already stays.
bool Limit(int resource, rlim_t most)
{
    rlimit limit{};
    if (getrlimit(resource, &limit) != 0)
        return false;
    limit.rlim_cur = limit.rlim_max = limit.rlim_max < most ? limit.rlim_max : most;
    return setrlimit(resource, &limit) == 0;
}

bool ForbidCalls()
{
    constexpr int kAllowed[] = {SCMP_SYS(read),           SCMP_SYS(write),         SCMP_SYS(brk),
                                SCMP_SYS(munmap),         SCMP_SYS(mremap),        SCMP_SYS(madvise),
                                SCMP_SYS(futex),          SCMP_SYS(clock_gettime), SCMP_SYS(rt_sigreturn),
                                SCMP_SYS(rt_sigprocmask), SCMP_SYS(sigaltstack),   SCMP_SYS(exit),
                                SCMP_SYS(exit_group)};
    const scmp_filter_ctx filter = seccomp_init(SCMP_ACT_ERRNO(EPERM));
    if (!filter)
        return false;
    bool isWhole = true;
    for (const int call : kAllowed)
        isWhole = isWhole && seccomp_rule_add(filter, SCMP_ACT_ALLOW, call, 0) == 0;
    // Memory for data, never for code.
    for (const int call : {SCMP_SYS(mmap), SCMP_SYS(mprotect)})
        isWhole = isWhole && seccomp_rule_add(filter, SCMP_ACT_ALLOW, call, 1,
                                              SCMP_A2(SCMP_CMP_MASKED_EQ, PROT_EXEC, 0)) == 0;
    // The sanitizers try whether an address can be read by writing from it into a pipe.
    for (const int call : {SCMP_SYS(pipe), SCMP_SYS(pipe2), SCMP_SYS(close)})
        isWhole = isWhole && (!kIsSanitized || seccomp_rule_add(filter, SCMP_ACT_ALLOW, call, 0) == 0);
    isWhole = isWhole && seccomp_load(filter) == 0;
    seccomp_release(filter);
    return isWhole;
}

template <class Byte, class Call> bool MoveAll(std::span<Byte> bytes, Call call)
{
    while (!bytes.empty()) {
        const ssize_t moved = call(kSocket, bytes.data(), bytes.size());
        if (moved > 0)
            bytes = bytes.subspan(size_t(moved));
        else if (moved == 0 || errno != EINTR)
            return false;
    }
    return true;
}

} // namespace

bool ConfineSelf()
{
    // The user comes first, because changing it forgets the signal. A limit on core files does not hold for
    // those that go to a crash reporter, and they would have the person's picture in them. The sanitizers
    // reserve terabytes.
    return GiveUpRoot() && prctl(PR_SET_PDEATHSIG, SIGKILL) == 0 && prctl(PR_SET_DUMPABLE, 0) == 0 &&
           Limit(RLIMIT_CORE, 0) && Limit(RLIMIT_CPU, 60) &&
           (kIsSanitized || Limit(RLIMIT_AS, rlim_t{2} << 30)) && ForbidCalls();
}

bool SendToParent(std::span<const uint8_t> bytes) { return MoveAll(bytes, write); }

bool ReceiveFromParent(std::span<uint8_t> bytes) { return MoveAll(bytes, read); }

} // namespace tessaro::platform
