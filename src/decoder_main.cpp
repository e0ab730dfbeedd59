// The program that decodes pictures for the others. See pictures/common/protocol.h.

#include "pictures/decoder/serve.h"

#include <cstdlib>

int main()
{
    // Nothing is worth tidying up, and what libraries do at the end is forbidden by then.
    std::_Exit(tessaro::ServeOneQuestion() ? EXIT_SUCCESS : EXIT_FAILURE);
}
