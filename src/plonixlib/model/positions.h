#pragma once

#include <algorithm>
#include <string_view>
#include <vector>

// Operations on lists of parameters and commands. All of them tolerate positions out of range.
namespace plonix {

/// Returns null if `position` is out of range.
template <class Pointer>
Pointer ElementAt(const std::vector<Pointer>& list, size_t position)
{
    return position < list.size() ? list[position] : nullptr;
}

/// Returns the position of the first element with this name in any case, or the size of the list.
template <class Pointer>
size_t PositionOfName(const std::vector<Pointer>& list, std::string_view name)
{
    const auto hasName = [name](const Pointer& element) { return element->GetName() %= name; };
    return std::ranges::find_if(list, hasName) - list.begin();
}

/// Returns false if there is no such element.
template <class Pointer>
bool EraseAt(std::vector<Pointer>& list, size_t position)
{
    if (position >= list.size())
        return false;
    list.erase(list.begin() + position);
    return true;
}

/// Moves one element and keeps the order of the others.
template <class Pointer>
void MoveElement(std::vector<Pointer>& list, size_t from, size_t to)
{
    if (from >= list.size() || to >= list.size())
        return;
    Pointer element = std::move(list[from]);
    list.erase(list.begin() + from);
    list.insert(list.begin() + to, std::move(element));
}

}
