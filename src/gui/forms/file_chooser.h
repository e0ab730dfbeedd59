// Lets the person name a file of this machine, to open it or to save under that name. Whoever saves asks
// before overwriting: the chooser does not.

#pragma once

#include "gui/controls/panels/panel_child.h"
#include "gui/forms/host_paths.h"

namespace tessaro {

struct sFileChooseFilter {
    _guardchar<char16_t> name;
    _guardchar<char16_t> patterns;    // "*.htm;*.html"
    _guardchar<char16_t> extension{}; // "htm": what is saved gets it
};

// The caller's own options, below the name of the file.
class cExtraPropsProvider : public cPanelChild {
public:
    // When a path is chosen; false keeps the chooser open.
    virtual bool Validate() = 0;
    virtual int GetPanelWidth() const = 0;
    virtual int GetPanelHeight() const = 0;
};

struct sFileChooseRequest {
    _guardchar<char16_t> path{}; // a proposed name or path, and afterwards the chosen path
    _guardchar<char16_t> initialFolder{};
    std::vector<sFileChooseFilter> filters{};
    size_t selectedFilter = 0;            // at first, and afterwards
    bool qualifiesCustomPatterns = false; // a typed pattern is shown with the name of the selected filter
    bool allowsSeveralFiles = false;      // to open
    bool showsHidden = false;
    cPathCheck mayWrite{}; // asked before a new folder is made, and not about the chosen path
    std::vector<_guardchar<char16_t>> morePaths{};       // afterwards: the second file and those after it
    std::unique_ptr<cExtraPropsProvider> extraOptions{}; // lent to the chooser; here again afterwards
};

// True when a path was chosen.
bool ChooseFileToOpen(cChildElement &owner, std::u16string_view title, sFileChooseRequest &request);
bool ChooseFileToSave(cChildElement &owner, std::u16string_view title, sFileChooseRequest &request);

} // namespace tessaro
