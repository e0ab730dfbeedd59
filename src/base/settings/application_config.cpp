#include "base/settings/application_config.h"

#include "base/text/utf8.h"

namespace tessaro {

int64_t cApplicationConfig::GetNumber(const sNumberKey &key)
{
    const int64_t value = GetInteger(key.path).value_or(key.absent);
    return value >= key.least && value <= key.most ? value : key.absent;
}

bool cApplicationConfig::GetFlag(const sFlagKey &key)
{
    return GetInteger(key.path).value_or(key.absent) == 1;
}

bool cApplicationConfig::SetString(std::string_view path, std::u16string_view text)
{
    return SetBinary(path, WideToUtf8Text(text));
}

} // namespace tessaro
