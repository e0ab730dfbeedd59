// A question with a few answers, each a wide button. The derived class names a section of texts: 0 is the
// title, and each answer has its caption and its hint after that.

#pragma once

#include "gui/forms/custom_form.h"

namespace tessaro {

class cSimpleChoiceForm : public cCustomForm {
public:
    // The number of the answer, from 1; 0 for none. A form with a single answer is not shown. Text 0 stands
    // in for an empty title.
    static int RunChoice(cChildElement &owner, std::unique_ptr<cSimpleChoiceForm> form,
                         std::u16string_view title = {});

protected:
    // Counted from 0.
    virtual std::u16string_view GetChoiceCaption(int i) const { return LangText(2 * i + 1); }
    virtual std::u16string_view GetChoiceHint(int i) const { return LangText(2 * i + 2); }
    virtual int GetChoiceCount() const { return 2; }
    virtual int GetFormWidth() const { return 280; }

    void OnInit() override;
    bool Cancel() override { return End(0); }
    bool HandleAction(cChildElement &origin, cChildAction &action) override;

private:
    std::vector<const cChildElement *> buttons_;
};

} // namespace tessaro
