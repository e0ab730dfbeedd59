// The wizard with a scan that looks for every kind of file system.
//
//   general_wizard [IMAGE...]

#include "app/te_app.h"

int main(int count, char **arguments)
{
    return tessaro::RunProgram({arguments, size_t(count)},
                               [] { return std::make_unique<tessaro::cNVWizardForm>(); });
}
