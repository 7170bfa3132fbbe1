#pragma once

/// The longer parts of the usage. Each continues the line "Job <Command>".
///
/// They are also the list of allowed switches: a command refuses every switch that its text does not
/// name, except those of all commands and programs.
namespace plonix {

inline constexpr const char* k_ProductInfoUsage =
    R"( [<Product>] [-Line/-Tab/-Comma/-JSON] [-Header] [options]
       Give a Product by its name, ID or shortcut to list each of its
       parameters as:
               InternalName, NiceName, Type, Default, Help
       Without a Product, every Product that is installed on the local system
       is listed as:
               Name, ID, Help

       -Line prints each value on a line of its own. This is the default.
       -Tab and -Comma print one line per item, with the values separated.
       -JSON prints the complete definition of each Product.
)";

inline constexpr const char* k_QueryUsage = R"( [<QueryString>] [options]

       The query string selects the Jobs, for example:
               '["all", ["Name", "contains", "shot"], ["Priority", ">", "50"]]'
       Times are compared with dates such as "2027/01/31" or "2027/01/31 08:30",
       in the master's local time. The "FinishedTime" of an unfinished Job is "not
       before" any date, but neither "before", "after" nor "not after" one.
       An empty query returns all Jobs.
       The result is one JSON object with the list of Products and the list of
       the Jobs' data in raw form.
)";

inline constexpr const char* k_ListUsage =
    R"( [<ParameterNames> ...] [-ANY <SwitchNames>] [-Creator [not] ...]
         [-Name [not] ...] [-Pool [not] ...][-Status [not] ...] )"
    R"(
         [-Type [not] ...] [-Line/-Tab/-Comma] [-Header] [options]

       List is the older way to get information about Jobs. Prefer Query.

       Name the parameters to print; the default is ID, Name, Type and
       TypeString. A parameter that a Job does not have is shown as:
               "Invalid Parameter"
       The special name * prints all parameters. You may need to escape it from
       your shell.

       -Creator, -Name, -Pool, -Status and -Type list only the Jobs that match
       all of their values; put the word not before a value to invert it. With
       -ANY, one matching value is enough. Switch names after -ANY require a
       match for that switch or an earlier one, in the order Creator, Name,
       Pool, Type, Status.
       -Line prints each value on a line of its own. This is the default.
       -Tab prints one line per Job, with the values separated by tabs.
       -Comma prints one line per Job, with the values separated by commas.
       Optionally add -Header to include the parameter names as well as values.
)";

inline constexpr const char* k_CountUsage =
    R"( [-ANY <SwitchNames>] [-Creator [not] ...] [-Name [not] ...]
          [-Pool [not] ...]    [-Status  [not] ...] [-Type [not] ...]

       Prints the number of Jobs that pass the filters, which work as they do
       for List.
       Without a filter, prints the number of all Jobs.
)";

inline constexpr const char* k_InfoUsage =
    R"( [<ParameterNames> ...] <ID> [<ID> ...] [-Line/-Tab/-Comma] [-Header]
                                                               [options]
       Name the parameters to print; the default is all of them. A parameter
       that a Job does not have is shown as:
               "Invalid Parameter"
       -Line prints each value on a line of its own. This is the default.
       -Tab prints one line per Job, with the values separated by tabs.
       -Comma prints one line per Job, with the values separated by commas.
       Optionally add -Header to include the parameter names as well as values.
)";

inline constexpr const char* k_HistoryUsage =
    R"( <ID> [<ID> ...] [-ByEngine/-Dump [-Tab/-Comma]] [options]
       The default report is organized by work name and run number, with the
       details of each history element.

       -ByEngine organizes the report by Engine, with statistics for each one.

       -Dump prints every history element in one list, with the fields
       separated by tabs or commas. Tabs are the default.
)";

inline constexpr const char* k_OperationsHeading = R"(To perform operations on specific Jobs:

Job <Command> [<parameters>] <ID> [<ID> ...] [options]

Where <Command> is one of:

)";

}
