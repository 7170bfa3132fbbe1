#pragma once

#include <zelk/string.h>

/// The output formats of the listings. Scripts parse them, so they must not change.
namespace plonix {

using namespace zelk;

class Job;
class Product;
class ZjobsMsg;

/// Only products have a JSON form; the other listings print commas for `JSON`.
enum class Format { Line, Tab, Comma, JSON };

struct Layout {
    Format format = Format::Line;
    bool header = false; ///< Labels in the line format, otherwise a first row of names.
};

// The functions for headers return an empty string unless the layout has a header row.

/// The job parameters of the job's product; none if that is not installed.
vector<String> GetAllParameterNames(const Job& job);
String FormatJobHeader(const vector<String>& names, Layout layout);
/// Masks secrets.
String FormatJob(const Job& job, const vector<String>& names, Layout layout);
/// The IDs and the stored values, except for secrets.
String JobAsJSON(const Job& job);

String FormatArchiveHeader(Layout layout);
String FormatArchive(const ZjobsMsg& archive, Layout layout);

/// All installed products.
String ListProducts(Layout layout);
String ProductsAsJSON(bool readable);
String ListParameters(const Product& product, Layout layout);

}
