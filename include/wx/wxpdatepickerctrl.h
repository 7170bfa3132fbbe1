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

class wxpTimePickerCtrl : public wxTimePickerCtrl, public wxpColorManaged {
public:
    explicit wxpTimePickerCtrl(wxWindow* parent, int id = wxID_ANY);
    bool Enable(bool enable = true) override;
};

} // namespace plonix
