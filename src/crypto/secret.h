// Holders of keys and of what is derived from them: they overwrite their bytes when they go.

#pragma once

#include "base/byte_view.h"
#include "base/wipe.h"

#include <vector>

namespace tessaro {

// A plain record or an array, all zeros at first.
template <class Value> struct sSecret : Value {
    sSecret() : Value() {}
    sSecret(const sSecret &) = default;
    sSecret &operator=(const sSecret &) = default;
    ~sSecret() { Clear(); }

    void Clear() { Wipe({reinterpret_cast<uint8_t *>(static_cast<Value *>(this)), sizeof(Value)}); }
};

class cSecretBytes {
public:
    cSecretBytes() = default;
    explicit cSecretBytes(size_t size) : bytes_(size) {}
    explicit cSecretBytes(cByteView bytes) : bytes_(bytes.begin(), bytes.end()) {}
    cSecretBytes(const cSecretBytes &) = default;
    cSecretBytes &operator=(cSecretBytes other)
    {
        bytes_.swap(other.bytes_);
        return *this;
    }
    ~cSecretBytes() { Wipe(bytes_); }

    // Allocates only when the bytes are more than ever before.
    void Assign(cByteView bytes)
    {
        if (bytes.Size() != bytes_.size())
            Wipe(bytes_);
        bytes_.assign(bytes.begin(), bytes.end());
    }

    cByteView View() const { return bytes_; }
    std::span<uint8_t> Span() { return bytes_; }

private:
    std::vector<uint8_t> bytes_;
};

} // namespace tessaro
