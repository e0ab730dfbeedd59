// The frame of every step, and of the splash.
//
//   +--------------------------------------+
//   | Step 2. Title                        |  header
//   |======>=======>------->------->-------|  stage bar
//   |                                      |  body
//   +--------------------------------------+
//   |                             [button] |  footer
//   +--------------------------------------+

#pragma once

#include "gui/core/child_element.h"

namespace tessaro {

class cNVWHeaderChild : public cChildElement {
public:
    static constexpr int kHeight = 91;

    cNVWHeaderChild();

    // The subtitle may be an OptionalText. Steps are numbered from 1; with 0 there is no label.
    void SetHeader(int leftMargin, int rightMargin, std::u16string_view title, std::u16string_view subtitle,
                   int stepNumber);
    // The label and the title.
    _guardchar<char16_t> GetText() const override { return label_.empty() ? title_ : label_ + u' ' + title_; }

private:
    void OnPaint(cCanvas &canvas) override;
    void PaintOwnBackground(cCanvas &canvas) override;

    _guardchar<char16_t> label_;
    _guardchar<char16_t> title_;
    _guardchar<char16_t> subtitle_;
    int leftMargin_ = 0;
    int rightMargin_ = 0;
};

class cNVWLayoutChild : public cChildElement {
public:
    static constexpr int kFooterHeight = 76;

    cNVWLayoutChild();

    cNVWHeaderChild &GetHeader() const { return header_; }
    cChildElement &GetBody() const { return body_; }
    cChildElement &GetFooter() const { return footer_; }

protected:
    // From 0 to 4: choosing, scanning, exploring, choosing the target, copying. Without one there is no bar.
    virtual int GetStageIndex() const { return -1; }

    // Gives the body its place; to be called first.
    void OnInit() override;

private:
    cNVWHeaderChild &header_;
    cChildElement &body_;
    cChildElement &footer_;
};

} // namespace tessaro
