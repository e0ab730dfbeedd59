/*
 * Turns events into numbered text entries and keeps the newest of them up to a limit. AddEvent
 * numbers, stores, trims and tells the listener under one lock; a reader then catches up through
 * GetEntriesAfter with the last number it has. Clear removes the entries but does not restart the
 * numbers, so the last number of a reader stays usable.
 */
#include "copyout/log/system_log.h"

#include "base/text/format.h"
#include "base/text/misleading.h"

#include <algorithm>

namespace tessaro {

_guardchar<char16_t> FormatLogTime(const cDateTime &time)
{
    return FormatWideText(u"%02d:%02d:%02d %04d-%02d-%02d", time.hour, time.minute, time.second, time.year,
                          time.month, time.day);
}

_guardchar<char16_t> FormatLogLine(const sLogEntry &entry)
{
    const char16_t mark = u"IWEX"[static_cast<size_t>(entry.severity)];
    _guardchar<char16_t> text = entry.text;
    std::ranges::replace_if(text, IsMisleading, u' '); // from names on the disk
    return FormatWideText(u"[%c] %s: %s\r\n", mark, FormatLogTime(entry.time), text);
}

bool cQRNLSysLog::SetMaxEntries(size_t count)
{
    // A lower limit drops nothing yet; the next AddEvent trims the entries to it.
    if (count < 1 || count > kMostEntries)
        return false;
    const std::lock_guard lock(mutex_);
    maxEntries_ = count;
    return true;
}

size_t cQRNLSysLog::GetMaxEntries() const
{
    const std::lock_guard lock(mutex_);
    return maxEntries_;
}

void cQRNLSysLog::SetUpdateNotifyTarget(cLogUpdateNotifyTarget *target)
{
    const std::lock_guard lock(mutex_);
    listener_ = target;
}

void cQRNLSysLog::SetFilterTarget(cLogFilterTarget *target)
{
    const std::lock_guard lock(mutex_);
    filter_ = target;
}

void cQRNLSysLog::AddEvent(const sEvent &event)
{
    if (event.severity < minLevel_)
        return;
    {
        const std::lock_guard lock(mutex_);
        if (filter_ && !filter_->AcceptEvent(event))
            return;
    }
    // Formatted without the lock, so other threads can go on. Numbers are given later, so two
    // threads may get them in another order than their times.
    sLogEntry entry{
        .severity = event.severity, .time = GetLocalDateTimeNow(), .text = FormatEvent(event, texts_)};
    if (entry.text.empty())
        return;

    const std::lock_guard lock(mutex_);
    entry.number = ++lastNumber_;
    entries_.push_back(std::move(entry));
    // The limit is at least 1, so the new entry survives and back() below is valid.
    while (entries_.size() > maxEntries_)
        entries_.pop_front();
    if (listener_)
        listener_->OnLogUpdated(&entries_.back());
}

void cQRNLSysLog::Clear()
{
    const std::lock_guard lock(mutex_);
    entries_.clear();
    if (listener_)
        listener_->OnLogUpdated(nullptr);
}

cQRNLSysLog::sNews cQRNLSysLog::GetEntriesAfter(uint64_t number) const
{
    const std::lock_guard lock(mutex_);
    // With entries 5 to 9 and number 7 this finds 8; the answer is 8 and 9, and firstKept is 5.
    const auto first = std::ranges::upper_bound(entries_, number, {}, &sLogEntry::number);
    return {entries_.empty() ? lastNumber_ + 1 : entries_.front().number, {first, entries_.end()}};
}

} // namespace tessaro
