#include "lists/sortkey.h"

#include <cmath>
#include <limits>

namespace plonix {

std::strong_ordering SortKey::operator<=>(const SortKey& other) const
{
    for (size_t i = 0; i < numbers.size(); i++) {
        if (numbers[i] != other.numbers[i])
            return numbers[i] < other.numbers[i] ? std::strong_ordering::less
                                                 : std::strong_ordering::greater;
    }
    return text <=> other.text;
}

double SortKey::Comparable(double number)
{
    return std::isnan(number) ? std::numeric_limits<double>::infinity() : number;
}

}
