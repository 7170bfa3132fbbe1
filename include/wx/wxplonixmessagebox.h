#pragma once

#include <wx/string.h>

#include <zelk/exception.h>
#include <zelk/string.h>

class wxWindow;

namespace plonix {
using namespace zelk;

/// Logs the message and shows it, unless the user does not want to see messages with this
/// confirmation key again. Returns false if the user closed the box without OK.
///
/// A message without a key is always shown. Use that if something fails for different reasons, such
/// as loading a file: the next file would otherwise seem to be loaded.
bool wxPlonixMessageBox(const wxString& message, const String& key, wxWindow* parent = nullptr);

/// Returns the exception's message, with its details in a second line if it has any. If it is about a
/// product that is not installed, returns WhyProductIsMissing.
String ReasonOf(const Exception& e);

/// Without a connection, a client has no products.
wxString WhyProductIsMissing();

}
