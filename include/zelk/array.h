#pragma once

#include <algorithm>
#include <utility>

#include <zelk/exception.h>
#include <zelk/format.h>

namespace zelk {

/// A growable array with bounds-checked `int` indexes.
///
/// Not thread-safe.
template <class T>
class Array {
public:
    int Count() const { return static_cast<int>(m_Items.size()); }

    /// Throws an Exception if the index is out of range.
    T& GetAt(int i);
    const T& GetAt(int i) const;
    T& operator[](int i) { return GetAt(i); }
    const T& operator[](int i) const { return GetAt(i); }

    /// Returns the item's index.
    int Add(T item);
    /// Inserts before item `i`, or appends if `i` is out of range. Returns the item's index.
    int Insert(int i, T item);
    /// Deletes up to `n` items starting at `i`, or the last item if `i` is negative. Returns the
    /// new count.
    int Delete(int i, int n = 1);
    /// Keeps the capacity unless `shrink` is true.
    void Clear(bool shrink = false);

    auto begin() { return m_Items.begin(); }
    auto end() { return m_Items.end(); }
    auto begin() const { return m_Items.begin(); }
    auto end() const { return m_Items.end(); }

private:
    vector<T> m_Items;
};

template <class T>
const T& Array<T>::GetAt(int i) const
{
    if (i < 0 || i >= Count())
        Exception::Throw("Array", "GetAt", Err::OutOfRange,
                         SFormat("Requested index %d is beyond current limit %d", i, Count()));
    return m_Items[i];
}

template <class T>
T& Array<T>::GetAt(int i)
{
    return const_cast<T&>(std::as_const(*this).GetAt(i));
}

template <class T>
int Array<T>::Add(T item)
{
    m_Items.push_back(std::move(item));
    return Count() - 1;
}

template <class T>
int Array<T>::Insert(int i, T item)
{
    if (i < 0 || i >= Count())
        return Add(std::move(item));
    m_Items.insert(m_Items.begin() + i, std::move(item));
    return i;
}

template <class T>
int Array<T>::Delete(int i, int n)
{
    if (i < 0)
        i = Count() - 1;
    if (i >= 0 && i < Count() && n > 0)
        m_Items.erase(m_Items.begin() + i, m_Items.begin() + i + std::min(n, Count() - i));
    return Count();
}

template <class T>
void Array<T>::Clear(bool shrink)
{
    m_Items.clear();
    if (shrink)
        m_Items.shrink_to_fit();
}

template <class T>
using TPodArray = Array<T>;
template <class T>
using TSmartArray = Array<T>;

}
