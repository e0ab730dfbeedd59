// The settings of the program: values under paths such as "vfs/recover/iraw". keys.h lists them.
//
// Setting a value changes only memory; who sets one calls Save right after. All of this may be called from
// any thread.

#pragma once

#include "base/byte_view.h"
#include "base/text/text.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

namespace tessaro {

// A number, what holds while nobody has set it, and what is accepted; anything else counts as not set.
struct sNumberKey {
    std::string_view path;
    int64_t absent = 0;
    int64_t least = INT64_MIN;
    int64_t most = INT64_MAX;

    constexpr operator std::string_view() const { return path; }
};

// A choice between yes, stored as 1, and no, stored as anything else.
struct sFlagKey {
    std::string_view path;
    bool absent = false;

    constexpr operator std::string_view() const { return path; }
};

class cApplicationConfig {
public:
    virtual ~cApplicationConfig() = default;

    // Takes the settings of a folder: a path names one that exists, a bare name the person's own folder of
    // that name, which is made if need be. False when there is no such folder; then nothing is set and
    // nothing can be.
    virtual bool Load(std::u16string_view folderOrName) = 0;
    // Writes what was set. False when something could not be written; it stays set and is tried again next
    // time.
    virtual bool Save() = 0;
    // Forgets what was set or deleted and not saved yet. False when a file cannot be read again.
    virtual bool Revert() = 0;

    // Also true for a path that only leads to others.
    virtual bool HasValue(std::string_view path) = 0;
    // Shows the names right below the path in their order, also those that are added meanwhile. False when
    // there is no such path, or the callback answered false.
    using cChildCallback = std::function<bool(std::string_view name)>;
    virtual bool EnumChildren(std::string_view path, const cChildCallback &callback) = 0;

    // Nothing when it is not set, or when what is stored is no number.
    virtual std::optional<int64_t> GetInteger(std::string_view path) = 0;
    virtual std::optional<_guardchar<char16_t>> GetString(std::string_view path) = 0;
    virtual std::optional<std::vector<uint8_t>> GetBinary(std::string_view path) = 0;

    int64_t GetNumber(const sNumberKey &key);
    bool GetFlag(const sFlagKey &key);

    bool SetUInt16(std::string_view path, uint16_t value) { return SetNumber(path, value); }
    bool SetUInt32(std::string_view path, uint32_t value) { return SetNumber(path, value); }
    bool SetUInt64(std::string_view path, uint64_t value) { return SetNumber(path, value); }
    bool SetString(std::string_view path, std::u16string_view text);
    // False, as for all of these, when there is no folder to keep it in.
    virtual bool SetBinary(std::string_view path, cByteView value) = 0;
    // With all that is below it. False when it is not there, and for a path without a '/'.
    virtual bool DeleteValue(std::string_view path) = 0;

private:
    template <class Number> bool SetNumber(std::string_view path, Number value)
    {
        return SetBinary(path, {reinterpret_cast<const uint8_t *>(&value), sizeof(value)});
    }
};

} // namespace tessaro
