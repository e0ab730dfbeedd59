// How the decoder of a protected document asks the person for what opens it.

#pragma once

#include "base/text/text.h"

#include <cstdint>

namespace tessaro {

enum class eCredentials { Password, IdAndPassword, UserAndPassword };

struct sSecurityDetails {
    _guardchar<char> first; // UTF-8, both
    _guardchar<char> second;
    _guardchar<char16_t> title; // of the question; may be empty
};

struct sSecurityStatus {
    enum eCode : int { None, WrongUserOrPassword, WrongPassword, NoKey, DecryptionFailed, BadData };

    uint64_t detail = 0; // a status that has one is not for people
    int code = None;
};

// For any thread. Both wait for the person.
class cSecurityProviderRequestTarget {
public:
    virtual ~cSecurityProviderRequestTarget() = default;
    // False when the person refuses.
    virtual bool RequestCredentials(eCredentials kind, sSecurityDetails &details) = 0;
    // False for a status that cannot be told.
    virtual bool ReportError(const sSecurityStatus &status) = 0;
};

} // namespace tessaro
