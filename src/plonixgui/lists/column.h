#pragma once

#include <algorithm>
#include <span>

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

/// Returns null for an unknown type.
template <class Record, size_t size>
const Column<Record>* FindColumn(const Column<Record> (&columns)[size], int type)
{
    const auto* const found = std::ranges::find(columns, type, &Column<Record>::type);
    return found == std::end(columns) ? nullptr : found;
}

template <class Record, size_t size>
vector<ColumnType> ListTypes(const Column<Record> (&columns)[size])
{
    vector<ColumnType> types;
    for (const Column<Record>& column : columns)
        types.push_back(column.GetType());
    return types;
}

}
