// An image that tells the serial number of the disk it was taken from: Intel's metadata knows the members of
// an array by nothing else.

#pragma once

#include "io/views/subrange_io.h"

namespace tessaro::engine {

class cSerialImage : public cSubrangeIO {
public:
    cSerialImage(std::unique_ptr<cBaseIO> image, std::u16string_view serial)
        : cSubrangeIO(std::move(image)), serial_(serial)
    {
        cBaseIO::SetPath(parent_->GetPath());
    }

    _guardchar<char16_t> GetSourceId() const override { return serial_; }

private:
    _guardchar<char16_t> serial_;
};

} // namespace tessaro::engine
