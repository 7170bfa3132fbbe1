#pragma once

class wxImageList;

namespace plonix {

/// The images that show the direction in the head of a sort column.
enum SortArrow { k_NoArrow = -1, k_Ascending = 0, k_Descending = 1 };
wxImageList& SortArrows();

}
