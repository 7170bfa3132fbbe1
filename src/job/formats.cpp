#include "formats.h"

#include <plonix/archivemessages.h>
#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/json.h>
#include <plonix/product.h>
#include <plonix/secrets.h>
#include <plonix/utf8.h>
#include <zelk/format.h>

#include "tools/productexport.h"

namespace plonix {
namespace {

/// The rows of one listing: either one line each, or one line per field and an empty line.
struct Table {
    const vector<String>& names;
    Layout layout;
    const char* comma;
    const char* afterLabel;

    String Header() const
    {
        return layout.header && layout.format != Format::Line ? Row(names) : String();
    }

    String Row(const vector<String>& values) const
    {
        if (layout.format != Format::Line)
            return JoinStrings(values, layout.format == Format::Tab ? "\t" : comma) + "\n";

        String text;
        for (size_t i = 0; i < values.size(); i++)
            text += (layout.header ? names[i] + afterLabel : String()) + values[i] + "\n";
        return text + "\n";
    }
};

Table JobTable(const vector<String>& names, Layout layout)
{
    return {names, layout, ",", ":\t"};
}

Table ProductTable(const vector<String>& names, Layout layout)
{
    return {names, layout, ", ", ": "};
}

String ArchiveRow(const vector<String>& fields, Format format)
{
    if (format == Format::Tab)
        return JoinStrings(fields, "\t") + "\n";
    return "\"" + JoinStrings(fields, "\",\"") + "\"\n";
}

vector<std::shared_ptr<const Product>> InstalledProducts()
{
    vector<std::shared_ptr<const Product>> products;
    for (const UID& type : JobFactory::ListProducts()) {
        if (auto product = JobFactory::GetProduct(type))
            products.push_back(std::move(product));
    }
    return products;
}

/// One byte that is not UTF-8 would make the whole output unreadable for JSON parsers.
String EscapeLatin1(const String& json)
{
    return ReplaceLatin1(json, [](unsigned char c) { return SFormat("\\u%04x", c); });
}

vector<String> DescribeParameter(const Parameter& parameter, Format format)
{
    String help = parameter.GetHelp();
    if (format != Format::Line)
        help.Replace("\r\n", "\n").ReplaceAny("\r\n", "\\n");

    const bool masked = IsSecret(parameter) && !parameter.GetDefault().Empty();
    return {parameter.GetName(), parameter.GetNiceName(), parameter.GetTypeString(),
            masked ? k_SecretMask : parameter.GetDefault(), help};
}

}

vector<String> GetAllParameterNames(const Job& job)
{
    vector<String> names;
    const auto product = JobFactory::GetProduct(job.Type());
    if (!product)
        return names;

    for (const Parameter& parameter : product->GetParams()) {
        if (parameter.IsParameter() && parameter.GetType() != Parameter::Separator)
            names.push_back(parameter.GetName());
    }
    return names;
}

String FormatJobHeader(const vector<String>& names, Layout layout)
{
    return JobTable(names, layout).Header();
}

String FormatJob(const Job& job, const vector<String>& names, Layout layout)
{
    const Job::RawValuesScope raw;
    const auto product = JobFactory::GetProduct(job.Type());

    vector<String> values;
    for (const String& name : names) {
        String value;
        values.push_back(job.GetParameter(name, value) ? MaskSecret(name, value, product.get())
                                                       : "Invalid Parameter");
    }
    return JobTable(names, layout).Row(values);
}

String JobAsJSON(const Job& job)
{
    const auto product = JobFactory::GetProduct(job.Type());
    vector<String> members = {JSONPair("id", job.ID().ToString()),
                              JSONPair("parent", job.Parent().ToString())};
    for (const auto& [name, value] : job.GetValues()) {
        if (!IsSecret(name, product.get()))
            members.push_back(JSONPair(name, value));
    }
    return EscapeLatin1(JSONObject(members));
}

String FormatArchiveHeader(Layout layout)
{
    if (!layout.header || layout.format == Format::Line)
        return {};
    return ArchiveRow({"id", "date", "name", "size"}, layout.format);
}

String FormatArchive(const ZjobsMsg& archive, Layout layout)
{
    const String id = archive.m_ID.ToString();
    const String date = archive.m_Date.Format(k_DateTimeNoMS);
    const String size = std::to_string(archive.m_Size);
    String name = archive.m_Name;

    if (layout.format == Format::Line)
        return "ID = " + id + "\nName = " + name + "\nDate = " + date + "\nSize = " + size + "\n\n";
    if (layout.format == Format::Comma)
        name.Replace("\"", "\\\"");
    return ArchiveRow({id, date, name, size}, layout.format);
}

String ListProducts(Layout layout)
{
    if (layout.format == Format::JSON)
        return ProductsAsJSON(/*readable=*/true);

    const vector<String> names = {"Name", "ID", "Help"};
    const Table table = ProductTable(names, layout);
    String text = table.Header();
    for (const auto& product : InstalledProducts())
        text += table.Row({product->Name(), product->GetType().ToString(), product->ShortHelp()});
    return text;
}

String ProductsAsJSON(bool readable)
{
    String items;
    for (const auto& product : InstalledProducts())
        AppendSeparated(items, ", ", ExportProduct(*product, readable));
    return EscapeLatin1("[ " + items + " ]");
}

String ListParameters(const Product& product, Layout layout)
{
    if (layout.format == Format::JSON)
        return ExportProduct(product, /*readable=*/false) + "\n";

    const vector<String> names = {"Name", "Nice Name", "Type", "Default", "Help"};
    const Table table = ProductTable(names, layout);
    String text = table.Header();
    for (const Parameter& parameter : product.GetParams())
        text += table.Row(DescribeParameter(parameter, layout.format));
    return text;
}

}
