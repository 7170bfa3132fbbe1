#pragma once

#include <functional>

#include <wx/wxexpandablepanel.h>

#include "views/viewfilter.h"

namespace plonix {

class wxpChoice;
class wxpTextCtrl;

/// The bar in which the user types a view's filter and chooses what it applies to.
class ViewFilterCtrl : public wxExpandablePanel {
public:
    /// Called after each key stroke and after each opening and closing of the bar.
    using Changed = std::function<void(const ViewFilterCtrl& bar)>;

    /// The bar can be closed, and `section` of the options remembers that. It is always open if
    /// `section` is empty.
    ViewFilterCtrl(wxWindow* parent, const ViewFilter& filter, const String& section,
                   Changed changed);

    ViewFilter GetFilter() const;

private:
    void AddControls(const ViewFilter& filter);

    Changed m_Changed;
    wxpTextCtrl* m_Text = nullptr;
    wxpChoice* m_Type = nullptr;
};

}
