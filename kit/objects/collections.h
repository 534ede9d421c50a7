// Arrays and dictionaries, which hold references to their objects and keep the order in which these were added. Only
// one thread at a time may change them.
#pragma once
#include <initializer_list>
#include <span>
#include <vector>

#include "kit/objects/values.h"

class ZLKArray : public ZLKObject {
  KIT_CLASS(ZLKArray, ZLKObject);

 public:
  static Ref<ZLKArray> create() { return make<ZLKArray>(); }
  static Ref<ZLKArray> withCapacity(std::size_t capacity);
  static Ref<ZLKArray> withArray(const ZLKArray& array);  // contains the same objects

  std::size_t getCount() const { return objects_.size(); }
  // For invalid indices, these functions return null or do nothing.
  ZLKObject* getObject(std::size_t index) const;
  void replaceObject(std::size_t index, Ref<ZLKObject> object);
  void removeObjectAtIndex(std::size_t index);
  void setObject(Ref<ZLKObject> object) { objects_.push_back(std::move(object)); }  // appends the object
  void prependObject(Ref<ZLKObject> object) { objects_.insert(objects_.begin(), std::move(object)); }
  void removeObject(const ZLKObject& object);          // removes exactly this object
  bool containsObject(const ZLKObject& object) const;  // returns whether there is an equal object
  bool isEqualTo(const ZLKObject& other) const override;

  template <typename Function>
  void iterateObjects(Function function) const {  // stops when the function returns true
    for (const auto& object : objects_)
      if (function(*object)) return;
  }
  auto begin() const { return objects_.begin(); }
  auto end() const { return objects_.end(); }

 private:
  std::vector<Ref<ZLKObject>> objects_;
};

struct Property;

class ZLKDictionary : public ZLKObject {
  KIT_CLASS(ZLKDictionary, ZLKObject);

 public:
  struct Entry {
    Ref<ZLKObject> key, value;
  };

  static Ref<ZLKDictionary> create() { return make<ZLKDictionary>(); }
  static Ref<ZLKDictionary> withCapacity(std::size_t capacity);
  static Ref<ZLKDictionary> withObjects(std::initializer_list<Entry> entries);
  static Ref<ZLKDictionary> withDictionary(const ZLKDictionary& dictionary);  // contains the same objects
  // Creates the dictionary from constant data, see kit/formats/property_table.h.
  static Ref<ZLKDictionary> initWithObjects(std::span<const Property> properties);

  std::size_t getCount() const { return entries_.size(); }
  void setObject(Ref<ZLKObject> key, Ref<ZLKObject> value);  // replaces the value of an equal key
  void setObject(const char* key, Ref<ZLKObject> value);     // the key's text must outlive the dictionary
  ZLKObject* findValue(const ZLKObject& key) const;
  ZLKObject* getObject(const char* key) const;
  // Like findValue, but returns a counted reference, for callers that keep the value.
  Ref<ZLKObject> copyObject(const ZLKObject& key) const { return findValue(key); }
  void removeObject(const ZLKObject& key);
  void flushCollection() { std::exchange(entries_, {}); }
  bool isEqualTo(const ZLKObject& other) const override;  // ignores the order of the entries

  template <typename Function>
  void iterateObjects(Function function) const {  // stops when the function returns true
    for (const auto& [key, value] : entries_)
      if (function(*key, *value)) return;
  }
  auto begin() const { return entries_.begin(); }
  auto end() const { return entries_.end(); }

 private:
  std::vector<Entry> entries_;
};
