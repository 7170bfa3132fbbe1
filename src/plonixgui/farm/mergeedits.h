#pragma once

#include <algorithm>
#include <iterator>
#include <ranges>

#include <zelk/types.h>

namespace plonix {
using namespace zelk;

/// Returns `current` with the changes that the user has made to `before`, for lists that are sent as a
/// whole. Otherwise, the user would revert what others have changed meanwhile, or give several engines
/// the list of the one that is shown.
///
/// Keeps the order of `current`, unless the user has moved something.
template <class T>
vector<T> MergeEdits(const vector<T>& before, const vector<T>& edited, vector<T> current)
{
    if (current == before)
        return edited;

    const auto contains = [](const vector<T>& list, const T& item) {
        return std::ranges::find(list, item) != list.end();
    };
    std::erase_if(current,
                  [&](const T& item) { return contains(before, item) && !contains(edited, item); });
    // A new item comes before those that follow it in the edited list.
    auto next = current.end();
    for (const T& item : edited | std::views::reverse) {
        if (const auto found = std::ranges::find(current, item); found != current.end())
            next = found;
        else if (!contains(before, item))
            next = current.insert(next, item);
    }

    const auto common = [&](const vector<T>& list, const vector<T>& other) {
        vector<T> items;
        std::ranges::copy_if(list, std::back_inserter(items),
                             [&](const T& item) { return contains(other, item); });
        return items;
    };
    if (common(before, edited) != common(edited, before)) {
        vector<T> moved = common(current, edited);
        std::ranges::stable_sort(
            moved, {}, [&edited](const T& item) { return std::ranges::find(edited, item); });
        auto item = moved.begin();
        for (T& place : current) {
            if (contains(edited, place))
                place = *item++;
        }
    }
    return current;
}

/// The same for sets.
template <class T>
set<T> MergeEdits(const set<T>& before, const set<T>& edited, set<T> current)
{
    std::erase_if(current,
                  [&](const T& item) { return before.contains(item) && !edited.contains(item); });
    std::ranges::copy_if(edited, std::inserter(current, current.end()),
                         [&](const T& item) { return !before.contains(item); });
    return current;
}

}
