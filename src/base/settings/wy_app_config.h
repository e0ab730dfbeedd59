// The settings that are kept in one folder, a file for each section; the first part of a path names it.
//
// A file is read when it is first asked for, and again when it has changed. Saving puts a new file in the
// place of the old one, so whatever happens there is the old file or the new one, whole. Several programs may
// use one folder: they take turns at saving, and each changes only the values that it has set.

#pragma once

#include "base/host_files.h"
#include "base/job.h"
#include "base/settings/application_config.h"
#include "base/settings/config_file.h"

namespace tessaro {

class cWYAppConfig : public cApplicationConfig {
public:
    bool Load(std::u16string_view folderOrName) override;
    bool Save() override;
    bool Revert() override;
    bool HasValue(std::string_view path) override;
    bool EnumChildren(std::string_view path, const cChildCallback &callback) override;
    std::optional<int64_t> GetInteger(std::string_view path) override;
    std::optional<_guardchar<char16_t>> GetString(std::string_view path) override;
    std::optional<std::vector<uint8_t>> GetBinary(std::string_view path) override;
    bool SetBinary(std::string_view path, cByteView value) override;
    bool DeleteValue(std::string_view path) override;

private:
    struct sChange {
        std::string path;                          // below the section
        std::optional<std::vector<uint8_t>> value; // nothing: it was deleted

        void ApplyTo(sConfigNode &root) const;
    };
    struct sSection {
        std::string path;             // of its file
        sConfigNode root;             // what the file holds, and our changes
        std::vector<sChange> changes; // not saved yet, the oldest first
        platform::sFileInfo file;     // as it was read
    };

    sSection &FindSection(std::string_view name);
    const sConfigNode *FindNode(std::string_view path);
    void Change(std::string_view path, std::optional<std::vector<uint8_t>> value);
    // False when there is a file that cannot be read.
    static bool ReadSection(sSection &section);

    cCriticalSection lock_;
    std::string folder_; // empty: there are no settings
    std::map<std::string, sSection, std::less<>> sections_;
};

// The program's settings: the person's own and, where these have none, those that an administrator has made
// for everyone. Values are set in the person's own only.
class cWYAppFullConfig : public cApplicationConfig {
public:
    explicit cWYAppFullConfig(std::u16string_view sharedFolder = GetSharedAppDataFolder(u"vym"));

    bool Load(std::u16string_view folderOrName) override { return user_.Load(folderOrName); }
    // These two answer for the person's own.
    bool Save() override;
    bool Revert() override;
    bool HasValue(std::string_view path) override { return shared_.HasValue(path) || user_.HasValue(path); }
    // Those for everyone first; a name that both have comes twice. True only when both have the path.
    bool EnumChildren(std::string_view path, const cChildCallback &callback) override;
    std::optional<int64_t> GetInteger(std::string_view path) override;
    std::optional<_guardchar<char16_t>> GetString(std::string_view path) override;
    std::optional<std::vector<uint8_t>> GetBinary(std::string_view path) override;
    bool SetBinary(std::string_view path, cByteView value) override { return user_.SetBinary(path, value); }
    // In both; true only when both had it.
    bool DeleteValue(std::string_view path) override;

private:
    cWYAppConfig user_;
    cWYAppConfig shared_;
};

} // namespace tessaro
