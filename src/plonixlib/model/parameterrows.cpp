#include <plonix/parameterrows.h>

#include <plonix/product.h>

namespace plonix {
namespace {

/// Stores the members that `ParameterRow` and `ParameterChange` have in common.
template <class Row>
void StoreRowSettings(MutableParameterInfo& parameter, const Row& row)
{
    if (row.defaultValue)
        parameter.SetDefault(row.defaultValue);
    if (row.help)
        parameter.SetHelp(row.help);
    for (const SettingRow& setting : row.settings)
        parameter.SetSetting(setting.name, setting.value);
}

MutableParameterInfo FillFromRow(MutableParameterInfo parameter, const ParameterRow& row)
{
    parameter.SetName(row.name, row.niceName);
    parameter.SetFlags(row.flags);
    StoreRowSettings(parameter, row);
    for (const ChoiceRow& choice : row.choices)
        parameter.AddChoice(choice.value, choice.display);
    for (const char* field : row.fields)
        parameter.Multi_AddField(field);
    if (row.getHandler)
        parameter.GetHandler(row.getHandler);
    if (row.setHandler)
        parameter.SetHandler(row.setHandler);
    AddRows(parameter, row.subParameters);
    return parameter;
}

}

MutableParameterInfo AddRow(Product& product, const ParameterRow& row)
{
    return FillFromRow(product.NewParam(row.type), row);
}

void AddRows(Product& product, std::span<const ParameterRow> rows)
{
    for (const ParameterRow& row : rows)
        AddRow(product, row);
}

void AddRows(MutableParameterInfo group, std::span<const ParameterRow> rows)
{
    for (const ParameterRow& row : rows)
        FillFromRow(group.NewParam(row.type), row);
}

void AddRows(Product& product, std::span<const CommandRow> rows)
{
    for (const CommandRow& row : rows) {
        const auto command = product.AddCommand(row.flags);
        command->SetName(row.name);
        command->SetHelp(row.help);
        command->SetRestrictionName(row.restriction);
        command->SetItemizer(row.itemizer);
    }
}

void ChangeRows(Product& product, std::span<const ParameterChange> changes)
{
    for (const ParameterChange& change : changes) {
        MutableParameterInfo parameter = product.GetMutableParam(change.name);
        if (!parameter)
            continue;
        parameter.SetFlags((parameter->GetFlags() | change.addFlags) & ~change.removeFlags);
        StoreRowSettings(parameter, change);
    }
}

}
