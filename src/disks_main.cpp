// The program that opens disks for the others. See platform/disks/messages.h.

#include "platform/disks/serve.h"

int main() { tessaro::platform::ServeDisks(); }
