// The program: owns the storages with all that is mounted on them, greets people, and runs the wizard.

#pragma once

#include "app/wizard_form.h"
#include "fs/detection/detect_manager.h"
#include "gui/core/application.h"
#include "storage/storage_manager.h"

#include <functional>

namespace tessaro {

class cTEApp : public cWYApplication {
public:
    // Called again after each change of the language.
    using cFormMaker = std::function<std::unique_ptr<cNVWizardForm>()>;

    explicit cTEApp(cFormMaker makeForm) : makeForm_(std::move(makeForm)) {}

    cQRNLStorageManager &GetStorageManager() { return storages_; }

    // The arguments behind the first name images or devices, which are offered beside the machine's disks.
    // The wizard begins by telling which of them cannot be, and why.
    std::optional<int> Init(std::span<const _guardchar<char16_t>> arguments) override;
    int Run() override;

private:
    // False when the person closed it.
    bool ShowSplash();
    _guardchar<char16_t> DescribeUnopened() const;

    cFormMaker makeForm_;
    cVFSDetectManager detector_;
    cQRNLStorageManager storages_{detector_};
    std::vector<std::pair<_guardchar<char16_t>, int>>
        unopened_; // as it was named, and the text that says why
};

// With the person's settings. Answers the code that the program ends with.
int RunTEApp(std::unique_ptr<cTEApp> application, std::span<const _guardchar<char16_t>> arguments = {});

// All that main does. Someone who may not read what they name, or the disks when they name nothing, is first
// asked for the rights to.
int RunProgram(std::span<char *const> arguments, cTEApp::cFormMaker makeForm);

} // namespace tessaro
