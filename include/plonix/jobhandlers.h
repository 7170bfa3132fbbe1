#pragma once

/// The names of the built-in get and set handlers that a job's parameters can use. They are
/// installed when the library is loaded.
namespace plonix {

inline constexpr const char* get_ProductName = "Product Name";
inline constexpr const char* get_PercentDone = "Job Percent Done";
inline constexpr const char* get_WorkEngineName = "Work Engine Name";
inline constexpr const char* get_WorkEngineAddress = "Work Engine Address";

/// Stores the value and shows it in the job's note.
inline constexpr const char* set_Note = "Copy to Note";
/// Stores a number of milliseconds, and shows it as a duration in the note of a unit of work.
inline constexpr const char* set_NoteAsTime = "Format as Time to Note";
/// Appends the value to a list and makes it the note. The parameter's settings below control this.
inline constexpr const char* set_AddStringToList = "Append new values to the list";
/// The parameter that holds the list; by default the one that is being set.
inline constexpr const char* set_AddStringToList_ListName = "AddStringToList.ListName";
inline constexpr const char* set_AddStringToList_AllowDuplicates =
    "AddStringToList.AllowDuplicates";

}
