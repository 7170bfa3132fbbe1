#pragma once

#include <deque>
#include <functional>
#include <list>
#include <map>
#include <set>
#include <vector>

namespace zelk {

// `int64_t` is `long` on Linux, which would make calls of our numeric overloads ambiguous.
using int64 = long long;
using uint64 = unsigned long long;

template <class T>
using vector = std::vector<T>;
template <class T>
using list = std::list<T>;
template <class T>
using deque = std::deque<T>;
template <class T, class Compare = std::less<T>>
using set = std::set<T, Compare>;
template <class K, class V, class Compare = std::less<K>>
using map = std::map<K, V, Compare>;

}
