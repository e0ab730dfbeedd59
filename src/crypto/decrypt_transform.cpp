/*
 * Builds a sector decryptor from one flat key, then runs units through it in place. The
 * constructor cuts the key into parts and gives each to the cipher that uses it. Derive makes an
 * independent copy by writing the keys back into that layout and constructing again, so ExportKey
 * has to mirror the constructor's offsets. A null stack_ marks a transform that could not be
 * built; Transform, Derive, IsSame and Describe test for it before they use the stack.
 */
#include "crypto/decrypt_transform.h"

#include "base/text/format.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr size_t kSectorKeyAt = 32;

// By their numbers.
constexpr std::u16string_view kCipherNames[] = {u"",        u"aes", u"serpent", u"blowfish",
                                                u"twofish", u"",    u"",        u"camellia"};
constexpr std::u16string_view kChainingNames[] = {u"ecb", u"cbc", u"xts"};
constexpr std::u16string_view kSaltNames[] = {
    u"null",      u"plain32",    u"plain64", u"essiv:sha256", u"encrypt64", u"elephant_diffuser",
    u"plain64be", u"plain128be", u"hmac",    u"encr"};

// Null unless the stack has one.
cBlockCipher *TweakCipherOf(const cChainedSaltedCipher &stack)
{
    const auto *xts = dynamic_cast<const cBlockXTS *>(stack.GetChaining());
    return xts ? xts->GetTweakCipher() : nullptr;
}

cBlockCipher *SectorKeyCipherOf(const cChainedSaltedCipher &stack)
{
    const auto *diffuser = dynamic_cast<const cEFDiffuseSaltedCipher *>(&stack);
    return diffuser ? diffuser->GetSectorKeyCipher() : nullptr;
}

bool SetKeyAt(cBlockCipher &cipher, cByteView keys, size_t at, size_t bits)
{
    // A length that is no whole number of bytes, or a part that reaches past the key's end, is
    // refused before the cipher sees it.
    return bits % 8 == 0 && keys.Has(at, bits / 8) && cipher.SetKey(keys.Sub(at, bits / 8));
}

template <class Generator> void CopyParameters(const cChainedSaltedCipher &from, cChainedSaltedCipher &to)
{
    // Derive makes both stacks from the same salt, so a match on `from` also settles the type of
    // `to` for the static_cast.
    if (const auto *generator = dynamic_cast<const Generator *>(&from))
        static_cast<Generator &>(to).parameters = generator->parameters;
}

} // namespace

cIODecryptTransform::cIODecryptTransform(cByteView key, size_t keyBits, eCipher cipher, eChaining chaining,
                                         eSalt salt, uint64_t sectorOffset)
    : keyBits_(keyBits), cipher_(cipher), chaining_(chaining), salt_(salt), sectorOffset_(sectorOffset)
{
    std::unique_ptr<cBlockCipher> dataCipher = CreateBlockCipher(cipher);
    std::unique_ptr<cBlockCihperChaining> mode = CreateChaining(chaining);
    std::unique_ptr<cChainedSaltedCipher> stack = CreateSaltedCipher(salt);
    // XTS with 512 bits gives 256 here: the data key is bytes 0 to 31 and the tweak key bytes 32
    // to 63.
    const size_t dataBits = chaining == eChaining::Xts ? keyBits / 2 : keyBits;
    if (!dataCipher || !mode || !stack || !SetKeyAt(*dataCipher, key, 0, dataBits))
        return;

    // From here on, a part that cannot be keyed refuses its sectors itself.
    mode->AttachCipher(std::move(dataCipher));
    // The data cipher must be keyed and attached by now, because this call runs the generator's
    // Prepare, which may read the data key. The diffuser's second cipher exists only afterwards.
    stack->AttachChaining(std::move(mode));
    if (cBlockCipher *tweakCipher = TweakCipherOf(*stack))
        SetKeyAt(*tweakCipher, key, dataBits / 8, dataBits);
    if (cBlockCipher *sectorKeyCipher = SectorKeyCipherOf(*stack))
        SetKeyAt(*sectorKeyCipher, key, kSectorKeyAt, keyBits);
    stack_ = std::move(stack);
}

bool cIODecryptTransform::Transform(std::span<uint8_t> unit, uint64_t position)
{
    return stack_ && stack_->DecryptSector(unit, unit, sectorOffset_ + position);
}

// The key as the constructor takes it. It ends with the last part that was there.
cSecretBytes cIODecryptTransform::ExportKey() const
{
    // Needs a stack, which Derive has checked. The tweak key's place is the data key's size, the
    // same as the constructor's dataBits / 8.
    const std::pair<const cBlockCipher *, size_t> places[] = {
        {&GetDataCipher(), 0},
        {TweakCipherOf(*stack_), GetDataCipher().GetKey().Size()},
        {SectorKeyCipherOf(*stack_), kSectorKeyAt}};
    sSecret<std::array<uint8_t, 128>> key;
    size_t end = 0;
    for (const auto &[cipher, at] : places) {
        if (!cipher || cipher->GetKey().IsEmpty())
            continue;
        std::ranges::copy(cipher->GetKey(), &key[at]);
        // With the diffuser and keys of 16 bytes, the second part lies at 32 and the end becomes
        // 48; bytes 16 to 31 stay zero.
        end = std::max(end, at + cipher->GetKey().Size());
    }
    return cSecretBytes(cByteView(key.data(), end));
}

std::unique_ptr<cIOTransformationAlg> cIODecryptTransform::Derive() const
{
    if (!stack_)
        return nullptr;
    auto derived = std::make_unique<cIODecryptTransform>(ExportKey().View(), keyBits_, cipher_, chaining_,
                                                         salt_, sectorOffset_);
    // The parameters are no part of the key or of the constructor's arguments, so a rebuilt stack
    // has only their defaults until they are copied.
    CopyParameters<cHMACSaltedCipher>(*stack_, *derived->stack_);
    CopyParameters<cEncSaltedCipher>(*stack_, *derived->stack_);
    return derived;
}

bool cIODecryptTransform::IsSame(const cIOTransformationAlg &other) const
{
    const auto *that = dynamic_cast<const cIODecryptTransform *>(&other);
    // A transform without a stack equals nothing, not even itself.
    return that && stack_ && that->stack_ && that->cipher_ == cipher_ && that->chaining_ == chaining_ &&
           that->salt_ == salt_ && that->sectorOffset_ == sectorOffset_ &&
           that->GetDataCipher().GetKey() == GetDataCipher().GetKey();
}

_guardchar<char16_t> cIODecryptTransform::Describe() const
{
    if (!stack_)
        return {};
    // XTS shows the bits of both its keys, as in aes512-xts-plain64 for two keys of 256 bits.
    return FormatWideText(u"%s%d-%s-%s", kCipherNames[static_cast<size_t>(cipher_)],
                          static_cast<int>(keyBits_), kChainingNames[static_cast<size_t>(chaining_)],
                          kSaltNames[static_cast<size_t>(salt_)]);
}

} // namespace tessaro
