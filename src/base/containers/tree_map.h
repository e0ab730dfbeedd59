// The ordered map of the program: std::map, and the questions that runs and ranges ask of it.
//
// Entries never move: pointers and iterators to one stay good until that entry is erased.

#pragma once

#include "base/containers/arena.h"

#include <cstdint>
#include <map>
#include <type_traits>

namespace tessaro {

template <class Key, class Value, class Map = std::map<Key, Value>> class cTreeMap : public Map {
public:
    using Map::Map;
    using typename Map::const_iterator;
    using typename Map::iterator;

    // The value of the key, made empty when there is none yet.
    Value &GetOrInsert(const Key &key) { return Map::try_emplace(key).first->second; }

    // The value of the key, or null.
    Value *Find(const Key &key)
    {
        const iterator found = Map::find(key);
        return found == Map::end() ? nullptr : &found->second;
    }
    const Value *Find(const Key &key) const { return const_cast<cTreeMap *>(this)->Find(key); }

    // The entry with the greatest key not above the given one, or end(): the run that may cover an offset.
    iterator FindFloor(const Key &key)
    {
        const iterator above = Map::upper_bound(key);
        return above == Map::begin() ? Map::end() : std::prev(above);
    }
    const_iterator FindFloor(const Key &key) const { return const_cast<cTreeMap *>(this)->FindFloor(key); }

    // The entry with the smallest key not below the given one, or end().
    iterator FindCeil(const Key &key) { return Map::lower_bound(key); }
    const_iterator FindCeil(const Key &key) const { return Map::lower_bound(key); }
};

// Several values for a key, which are walked in the order in which they were added.
template <class Key, class Value> using cTreeMultiMap = std::multimap<Key, Value>;

// A map that only grows and is thrown away whole: its entries stand side by side in pages, and so does the
// map itself, so nothing is freed but the pages.
template <class Key, class Value> class cArenaTreeMap {
    static_assert(std::is_trivially_destructible_v<Key> && std::is_trivially_destructible_v<Value>);

public:
    using cMap = cTreeMap<Key, Value, std::pmr::map<Key, Value>>;

    cMap *operator->() { return map_; }
    const cMap *operator->() const { return map_; }
    cMap &operator*() { return *map_; }
    const cMap &operator*() const { return *map_; }

    void Reset()
    {
        pages_.Release();
        map_ = NewMap();
    }

private:
    cMap *NewMap() { return std::pmr::polymorphic_allocator<>(&pages_).template new_object<cMap>(); }

    cArena pages_;
    cMap *map_ = NewMap();
};

} // namespace tessaro
