#pragma once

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
    int width = -1; ///< In a new list. -1 is the usual width.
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
    int width = -1;

    ColumnType GetType() const { return {type, title, menuLabel ? menuLabel : title, width}; }
    SortKey GetKey(const Record& record) const { return key ? key(record) : SortKey(text(record)); }
};

/// The columns of a list, a `constexpr` table. Compiles only if each has a type of its own.
template <class Record>
class ColumnTable : public std::span<const Column<Record>> {
public:
    template <size_t count>
    consteval ColumnTable(const Column<Record> (&columns)[count])
        : std::span<const Column<Record>>(columns)
    {
        for (const Column<Record>& column : columns) {
            if (column.type == k_CustomColumn)
                throw "This type stands for the columns that the user defines.";
            for (const Column<Record>* other = columns; other != &column; other++) {
                if (other->type == column.type)
                    throw "Two columns have the same type.";
            }
        }
    }
};

}
