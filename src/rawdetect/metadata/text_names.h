// What text files say of themselves near their beginning.

#pragma once

#include "rawdetect/metadata/reading.h"

namespace tessaro {

sContentName ReadMailName(cFileIOTarget &stream);    // subject and date
sContentName ReadContactName(cFileIOTarget &stream); // of a contact of Windows: the person, and since when
sContentName ReadVCardName(cFileIOTarget &stream);   // the person, and the last change
sContentName ReadFictionBookName(cFileIOTarget &stream); // title and date
sContentName ReadHtmlName(cFileIOTarget &stream);        // title

} // namespace tessaro
