#pragma once

#include <initializer_list>
#include <span>

#include <plonix/command.h>
#include <plonix/parameter.h>

namespace plonix {

class Product;

struct ChoiceRow {
    const char* value;
    const char* display = nullptr; // the value itself if omitted
};

/// The type of a list of choices that several rows share.
using ChoiceRows = std::initializer_list<ChoiceRow>;

struct SettingRow {
    const char* name;
    const char* value;
};

/// One parameter of a built-in product. Members that are omitted are not stored.
///
///     constexpr int k_JobOnly = Parameter::JobParameter | Parameter::NoParentUpdate;
///
///     constexpr ParameterRow k_Rows[] = {
///         {.name = "Limits", .type = Parameter::Separator, .flags = Parameter::JobParameter},
///         {.name = "Threads",
///          .niceName = "Render Threads",
///          .type = Parameter::Int,
///          .flags = k_JobOnly,
///          .defaultValue = "0",
///          .help = "The number of threads to render with",
///          .choices = {{"0", "All"}},
///          .settings = {{Setting::Range, "0|64"}, {Setting::Custom, "Use:"}}},
///     };
///
/// Define tables at namespace scope: the lists in a row live only as long as its table.
struct ParameterRow {
    const char* name;
    const char* niceName = nullptr;
    Parameter::TYPE type = Parameter::Text;
    int flags = 0;
    const char* defaultValue = nullptr;
    const char* help = nullptr;
    ChoiceRows choices = {};
    std::initializer_list<const char*> fields = {}; // of a `Multi`
    std::initializer_list<SettingRow> settings = {};
    const char* getHandler = nullptr; // handlers must be installed before the row is added
    const char* setHandler = nullptr;
    std::span<const ParameterRow> subParameters = {}; // another table
};

/// A change to a parameter that a product already has. Members that are omitted stay as they are.
struct ParameterChange {
    const char* name;
    int addFlags = 0;
    int removeFlags = 0;
    const char* defaultValue = nullptr;
    const char* help = nullptr;
    std::initializer_list<SettingRow> settings = {};
};

/// One command of a built-in product.
struct CommandRow {
    const char* name = nullptr;
    int flags = 0;
    const char* help = nullptr;
    const char* restriction = nullptr;
    const char* itemizer = nullptr;
};

/// Appends one parameter, and returns a handle for adding what is known only at run time.
MutableParameterInfo AddRow(Product& product, const ParameterRow& row);
void AddRows(Product& product, std::span<const ParameterRow> rows);
/// Appends sub-parameters to `group`.
void AddRows(MutableParameterInfo group, std::span<const ParameterRow> rows);
void AddRows(Product& product, std::span<const CommandRow> rows);

/// Skips changes to parameters that the product does not have.
void ChangeRows(Product& product, std::span<const ParameterChange> changes);

}
