// For libFuzzer: the input is a file, which goes through the detection of its kind and all readers of
// contents.

#include "io/streams/buf_wrapper_io.h"
#include "rawdetect/raw_detect.h"
#include "support/content_readers.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t *data, size_t size)
{
    using namespace tessaro;
    const cByteView file(data, size);
    cBufWrapperIO stream(file);
    ReadInEveryWay(stream);
    ReadRedClip(file);
    if (size >= 512)
        cIRawDetect().ReportAtSector(file, 0);
    return 0;
}
