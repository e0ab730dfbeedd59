// Where an I/O object comes from: the name of a file, the number of a disk, another I/O object, or the
// members of an array. Open takes one, and two objects have the same source when their resources are equal.

#pragma once

#include "io/base_io.h"

#include <cstdint>
#include <map>
#include <memory>
#include <utility>

namespace tessaro {

class cBaseIoResource {
public:
    virtual ~cBaseIoResource() = default;
    virtual eResourceKind GetKind() const = 0;
    virtual bool Equals(const cBaseIoResource &other) const = 0;
};

// The resource as the class whose kind it has; null when it is of another kind.
template <class Resource> const Resource *ResourceAs(const cBaseIoResource &resource)
{
    return resource.GetKind() == Resource::kKind ? static_cast<const Resource *>(&resource) : nullptr;
}

class cNamedFileResource : public cBaseIoResource {
public:
    static constexpr eResourceKind kKind = eResourceKind::NamedFile;

    cNamedFileResource() = default;
    explicit cNamedFileResource(std::u16string_view fileName) : name(fileName) {}

    eResourceKind GetKind() const override { return kKind; }
    bool Equals(const cBaseIoResource &other) const override;

    _guardchar<char16_t> name; // a path, or the name of a device
};

class cNumberedDeviceResource : public cBaseIoResource {
public:
    static constexpr eResourceKind kKind = eResourceKind::NumberedDevice;

    explicit cNumberedDeviceResource(int32_t deviceNumber = 0) : number(deviceNumber) {}

    eResourceKind GetKind() const override { return kKind; }
    bool Equals(const cBaseIoResource &other) const override;

    int32_t number;
};

class cNestedIOResource : public cBaseIoResource {
public:
    static constexpr eResourceKind kKind = eResourceKind::NestedIO;

    explicit cNestedIOResource(std::unique_ptr<cBaseIO> source) : parent(std::move(source)) {}

    eResourceKind GetKind() const override { return kKind; }
    bool Equals(const cBaseIoResource &other) const override;

    // Takes a clone of the other's device. False, and no change, when there is none to be had.
    bool Assign(const cBaseIoResource &other);

    std::unique_ptr<cBaseIO> parent;
};

// Null unless the resource is a cNestedIOResource whose device has a clone.
std::unique_ptr<cBaseIO> CloneNestedDevice(const cBaseIoResource &resource);
// Of two devices that may be absent; two absent ones are the same.
bool AreSameSource(const cBaseIO *one, const cBaseIO *other);

// The members of an array, or the devices of a file system that spans several, by their index. Indices may
// have gaps.
class cNestedIOResourceChain : public cBaseIoResource {
public:
    static constexpr eResourceKind kKind = eResourceKind::Members;
    static constexpr int64_t kToTheEnd = -1;

    struct sMember {
        std::unique_ptr<cBaseIO> io; // may be absent
        int64_t firstBlock = 0;
        int64_t blockCount = 0;
    };

    eResourceKind GetKind() const override { return kKind; }
    bool Equals(const cBaseIoResource &other) const override;

    // Becomes a copy, with clones of the other's members. False, and empty, when one of them is absent or has
    // no clone.
    bool Assign(const cNestedIOResourceChain &other);

    // Takes a clone of the device under the index after the highest. The answer is false, and nothing is
    // added, when there is none to be had.
    bool AddMember(const cBaseIO &io, int64_t firstBlock = 0, int64_t blockCount = kToTheEnd);
    // The same in place of a member; false also when there is none with that index.
    bool SetMember(int32_t index, const cBaseIO &io, int64_t firstBlock = 0, int64_t blockCount = kToTheEnd);
    // Something that stands for a member that is missing, under the index after the highest.
    void AddPlaceholder();
    // The member with that index, made without a device when there is none yet.
    sMember &GetOrAddSlot(int32_t index) { return members_[index]; }
    void Clear() { members_.clear(); }

    // The highest index and one.
    int32_t GetMemberCount() const { return members_.empty() ? 0 : members_.rbegin()->first + 1; }
    cBaseIO *GetMemberIO(int32_t index) const;   // null when absent
    int64_t GetMemberStart(int32_t index) const; // -1 when absent
    int64_t GetMemberLength(int32_t index) const;
    // Members without a device, and placeholders.
    int32_t CountMissingMembers() const;
    bool ContainsSource(const cBaseIO &io) const;

    const std::map<int32_t, sMember> &GetMembers() const { return members_; }

private:
    const sMember *FindMember(int32_t index) const;

    std::map<int32_t, sMember> members_;
};

} // namespace tessaro
