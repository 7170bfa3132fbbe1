#pragma once

#include <algorithm>

#include <zelk/types.h>

namespace plonix {
using namespace zelk;

/// Returns `current` with the changes that the user has made to `before`, for lists that are sent as a
/// whole. Otherwise, the user would revert what others have changed meanwhile.
template <class T>
vector<T> MergeEdits(const vector<T>& before, vector<T> edited, const vector<T>& current)
{
    const auto contains = [](const vector<T>& list, const T& item) {
        return std::ranges::find(list, item) != list.end();
    };
    if (edited == before)
        return current;
    std::erase_if(
        edited, [&](const T& item) { return contains(before, item) && !contains(current, item); });
    for (const T& item : current) {
        if (!contains(before, item) && !contains(edited, item))
            edited.push_back(item);
    }
    return edited;
}

}
