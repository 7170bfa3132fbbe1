#pragma once

#include <functional>

#include <wx/wxppanel.h>

#include "views/view.h"

namespace plonix {

class ListCtrlBase;

/// The content of a view's tab: a filter bar above the lists that the view shows.
class ViewPage : public wxpPanel {
public:
    /// `onFiltered` is called when the user has changed the view's filter.
    ViewPage(wxWindow* parent, View& view, size_t index, std::function<void()> onFiltered);

    /// Shows the lists of a view. Its settings are stored under `index`.
    void SetTo(View& view, size_t index);
    /// Shows the records that pass the filters now.
    void Refilter();
    /// The lists show what has changed while they were hidden, and the first one gets the focus.
    void Awake();

private:
    class Splitter;

    void AddFilterBar();
    wxWindow* BuildLists();
    ListCtrlBase* NewList(wxWindow* parent, View::Flag kind);

    View* m_View;
    size_t m_Index;
    const std::function<void()> m_OnFiltered;
    vector<ListCtrlBase*> m_Lists; // the first one takes the focus
};

}
