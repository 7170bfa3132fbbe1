#pragma once

class wxImageList;

namespace plonix {

/// The images that show the direction in the head of a sort column.
enum SortArrow {
    k_NoArrow = -1,
    k_Ascending,
    k_Descending,
    k_SecondAscending, ///< Of the column that decides between equal rows.
    k_SecondDescending
};
wxImageList& SortArrows();

}
