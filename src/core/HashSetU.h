#pragma once

#include <functional>
#include <unordered_set>

namespace kestro {

template <class T, class Hash = std::hash<T>, class Equal = std::equal_to<T>>
using THashSet = std::unordered_set<T, Hash, Equal>;

}  // namespace kestro
