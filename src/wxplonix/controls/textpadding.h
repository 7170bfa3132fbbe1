#pragma once

class wxTextCtrl;

namespace plonix {

/// Keeps the text away from the edge of the box. The toolkit ignores the margins of a box without a
/// border.
void SetTextPadding(wxTextCtrl* box);

}
