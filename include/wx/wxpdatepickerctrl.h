#pragma once

#include <wx/wxpcolormanaged.h>

#include <wx/datectrl.h>
#include <wx/timectrl.h>

namespace plonix {

class wxpDatePickerCtrl : public wxDatePickerCtrl, public wxpColorManaged {
public:
    explicit wxpDatePickerCtrl(wxWindow* parent, int id = wxID_ANY);
    bool Enable(bool enable = true) override;
};

/// Without room for its buttons, it shows only the text, which the arrow keys change too.
class wxpTimePickerCtrl : public wxTimePickerCtrl, public wxpColorManaged {
public:
    explicit wxpTimePickerCtrl(wxWindow* parent, int id = wxID_ANY);
    bool Enable(bool enable = true) override;
    int GetTextWidth() const;

protected:
    void DoMoveWindow(int x, int y, int width, int height) override;

private:
    void OnKeyDown(wxKeyEvent& event);

    long m_TypedField = -1; // where the last digit was typed
};

} // namespace plonix
