// Asks the person for what opens a protected document.

#pragma once

#include "gui/forms/custom_form.h"
#include "pictures/security.h"

namespace tessaro {

class cPropSheetChild;

// Decoders ask from their jobs; the windows are run on the UI thread, before the owner. The owner has to stop
// those jobs before it goes, and to give each of its actions to HandleRequest.
class cPasswordDialogProvider : public cSecurityProviderRequestTarget {
public:
    explicit cPasswordDialogProvider(cChildElement &owner) : owner_(owner) {}

    bool RequestCredentials(eCredentials kind, sSecurityDetails &details) override;
    bool ReportError(const sSecurityStatus &status) override;

    // False for an action that is none of a provider.
    static bool HandleRequest(cChildAction &action);

private:
    cChildElement &owner_;
};

class cPasswordForm : public cCustomForm {
public:
    cPasswordForm(eCredentials kind, sSecurityDetails &details);

private:
    void OnInit() override;
    bool Accept() override;
    bool Cancel() override { return End(0); }
    std::string_view GetLangSectionName() const override;

    const eCredentials kind_;
    sSecurityDetails &details_;
    cPropSheetChild &sheet_;
};

} // namespace tessaro
