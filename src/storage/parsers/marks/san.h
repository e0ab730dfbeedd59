// Disks and volumes out of storage networks, known by their headers. Their data is not read.

#pragma once

#include "storage/tree_builder.h"

#include <array>
#include <string>

namespace tessaro {

class cSymhonySANInfo : public cPartFact<cSymhonySANInfo, eExtension::SymphonySan> {
public:
    explicit cSymhonySANInfo(std::string_view bytes) : id(bytes) {}

    std::string id; // 16 bytes
};

class cHPEVASANInfo : public cPartFact<cHPEVASANInfo, eExtension::HpEvaSan> {
public:
    std::array<uint64_t, 2> values{}; // as they are stored
    std::string id;
    bool isReversed = false; // the bytes of each word of the header
};

class cLeftHandSANInfo : public cPartFact<cLeftHandSANInfo, eExtension::LeftHandSan> {
public:
    std::array<uint64_t, 2> values{}; // as they are stored
    _guardchar<char16_t> name;
    uint32_t blockSize = 0;
    // In sectors: the volume, and the area in it that begins with the second header.
    uint64_t length = 0;
    uint64_t areaStart = 0;
    uint64_t areaLength = 0;
    uint64_t offsetInArea = 0;
};

bool DetectSymphonySAN(const sPartStart &start);
bool DetectHPEVASAN(const sPartStart &start);
bool DetectLeftHandSAN(const sPartStart &start);

} // namespace tessaro
