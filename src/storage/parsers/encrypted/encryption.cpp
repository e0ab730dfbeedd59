#include "storage/parsers/encrypted/encryption.h"

#include "storage/parsers/encrypted/core_storage.h"

namespace tessaro {

std::u16string_view GetEncryptionName(const sPartRecord &record)
{
    static constexpr std::pair<eExtension, std::u16string_view> kNames[] = {
        {eExtension::Luks, u"LUKS"},
        {eExtension::Luks2, u"LUKS"},
        {eExtension::BitLocker, u"BitLocker"},
        {eExtension::AppleDmgEncryption, u"DMG"},
    };
    for (const auto &[kind, name] : kNames) {
        if (record.FindExtension(kind))
            return name;
    }
    const auto *coreStorage = record.Find<cAppleCoreStorageInfo>();
    return coreStorage && coreStorage->IsEncrypted() ? u"FileVault" : u"";
}

} // namespace tessaro
