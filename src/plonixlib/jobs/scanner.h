#pragma once

#include "jobs/expansion.h"

namespace plonix {

/// Supplies the values of the references in a template.
class ValueSource {
public:
    /// Identifies the job or map, so that equal references to different ones are not a cycle.
    virtual const void* Identity() const = 0;
    /// Returns the value with its commands applied; empty for an unknown name.
    virtual String Lookup(const String& reference) const = 0;
    /// Like Lookup, but never expands anything. Called to cut a cycle.
    virtual String LookupUnexpanded(const String& reference) const = 0;

protected:
    ~ValueSource() = default;
};

/// Expands a template. Machine values take precedence over those of `source`.
///
///     $(Name.Command)   the value of a reference, itself expanded as a template
///     [text $(Name)]    the text, only if the last reference in it is not empty
///     $$  $[  $]        a literal '$', '[' or, inside brackets, ']'
///
/// An unclosed '[' and a trailing '$' are dropped. A reference that occurs during its own expansion
/// yields its value unexpanded. Throws if the limits of Expansion are exceeded.
String ExpandTemplate(const String& text, const ValueSource& source);

}
