// The life of the program: what is there before the first window opens and after the last one has closed.

#pragma once

#include "base/settings/application_config.h"
#include "gui/core/window_maker.h"

namespace tessaro {

class cWYApplication {
public:
    virtual ~cWYApplication() = default;

    // Before there are windows; the settings and the texts are there. The arguments are those of the command
    // line, the name of the program first. An answer ends the program with this code.
    virtual std::optional<int> Init(std::span<const _guardchar<char16_t>> /*arguments*/)
    {
        return std::nullopt;
    }
    // Shows the windows, and answers the code of the program when they are closed.
    virtual int Run() { return 0; }
    virtual void Exit() {}

    cApplicationConfig &GetConfig() const { return *config_; }
    // The program as it was called, and the folder in that; none where that has none.
    const _guardchar<char16_t> &GetStartPath() const { return startPath_; }
    _guardchar<char16_t> GetStartFolder() const;
    // From Run to Exit.
    cWindowMaker &GetWindowMaker() const { return *maker_; }

private:
    friend int RunApplication(std::unique_ptr<cWYApplication> application,
                              std::unique_ptr<cApplicationConfig> config, std::u16string_view configName,
                              std::span<const _guardchar<char16_t>> arguments);

    _guardchar<char16_t> startPath_;
    std::unique_ptr<cApplicationConfig> config_;
    std::unique_ptr<cWindowMaker> maker_;
};

// Answers the code that the program ends with: 1 when there can be no windows, after one line about it.
int RunApplication(std::unique_ptr<cWYApplication> application, std::unique_ptr<cApplicationConfig> config,
                   std::u16string_view configName, std::span<const _guardchar<char16_t>> arguments = {});

// The one that runs; null before and afterwards.
cWYApplication *GetApplication();

} // namespace tessaro
