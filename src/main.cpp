// tessaro [IMAGE...]

#include "app/te_app.h"

int main(int count, char **arguments)
{
    return tessaro::RunProgram({arguments, size_t(count)},
                               [] { return std::make_unique<tessaro::cTEWizardForm>(); });
}
