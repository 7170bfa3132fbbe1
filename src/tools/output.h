#pragma once

#include <zelk/exception.h>

/// The standard output of the command-line tools. It is unbuffered, so build a whole record and
/// print it with one call. Not thread-safe.
namespace plonix {

using namespace zelk;

// These throw if the reader has closed the pipe, which ends the run; see ToolApp::OnException.

void Print(const String& text);
void PrintLine(const String& text = {});

/// Ignores a write error. For last words, where nothing would catch an exception.
void TryPrintLine(const String& text);

/// What a user needs to know about a failed file operation, without the call stack.
String ReasonFor(const Exception& e);

/// The end of every usage text: the switches that all programs understand.
extern const char* const k_CommonSwitchesUsage;

}
