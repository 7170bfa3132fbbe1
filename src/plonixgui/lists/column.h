#pragma once

#include "lists/sortkey.h"

namespace plonix {

/// The type of the columns whose content the user defines, such as "$(Name)".
inline constexpr int k_CustomColumn = 19;

/// What the column menu offers. The types are stored in the options, so they never change.
struct ColumnType {
    int type;
    const char* title; ///< Translated when it is shown.
    const char* menuLabel; ///< The same, except for a few.
};

/// A column that a list of `Record`s can show.
template <class Record>
struct Column {
    int type;
    const char* title;
    String (*text)(const Record& record);
    /// Null sorts by the text.
    SortKey (*key)(const Record& record) = nullptr;
    const char* menuLabel = nullptr; ///< Null if it is the title.

    ColumnType GetType() const { return {type, title, menuLabel ? menuLabel : title}; }
    SortKey GetKey(const Record& record) const { return key ? key(record) : SortKey(text(record)); }
};

}
