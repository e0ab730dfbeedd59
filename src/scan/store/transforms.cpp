#include "scan/store/transforms.h"

#include <vector>

namespace tessaro {
namespace {

struct sTransform {
    eVRFSTransform id;
    std::unique_ptr<cObjectHandle> (*open)(const sVRFSStoredData &stored);
};

const std::vector<sTransform> kTransforms = {};

} // namespace

std::unique_ptr<cObjectHandle> OpenTransformed(eVRFSTransform transform, const sVRFSStoredData &stored)
{
    for (const sTransform &known : kTransforms) {
        if (known.id == transform)
            return known.open(stored);
    }
    return nullptr;
}

} // namespace tessaro
