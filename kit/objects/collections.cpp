#include "kit/objects/collections.h"

#include <algorithm>

Ref<ZLKArray> ZLKArray::withCapacity(std::size_t capacity) {
  auto array = create();
  array->objects_.reserve(capacity);
  return array;
}

Ref<ZLKArray> ZLKArray::withArray(const ZLKArray& array) {
  auto copy = withCapacity(array.getCount() + 1);  // with space for one more, because most copies grow
  copy->objects_.assign(array.begin(), array.end());
  return copy;
}

ZLKObject* ZLKArray::getObject(std::size_t index) const {
  return index < objects_.size() ? objects_[index].get() : nullptr;
}

void ZLKArray::replaceObject(std::size_t index, Ref<ZLKObject> object) {
  if (index < objects_.size()) objects_[index] = std::move(object);
}

void ZLKArray::removeObjectAtIndex(std::size_t index) {
  if (index < objects_.size()) objects_.erase(objects_.begin() + static_cast<std::ptrdiff_t>(index));
}

void ZLKArray::removeObject(const ZLKObject& object) {
  const auto found = std::ranges::find(objects_, &object, [](const auto& ref) { return ref.get(); });
  if (found != objects_.end())
    objects_.erase(found);
  else
    log_lifecycle("cannot remove [%s:%p]", object.class_name(), static_cast<const void*>(&object));
}

bool ZLKArray::containsObject(const ZLKObject& object) const {
  return std::ranges::any_of(objects_, [&](const auto& other) { return other->isEqualTo(object); });
}

bool ZLKArray::isEqualTo(const ZLKObject& other) const {
  const auto* const array = _ZLKDynamicCast<ZLKArray>(&other);
  return array && std::ranges::equal(objects_, array->objects_,
                                     [](const auto& own, const auto& its) { return its->isEqualTo(*own); });
}

Ref<ZLKDictionary> ZLKDictionary::withCapacity(std::size_t capacity) {
  auto dictionary = create();
  dictionary->entries_.reserve(capacity);
  return dictionary;
}

Ref<ZLKDictionary> ZLKDictionary::withObjects(std::initializer_list<Entry> entries) {
  auto dictionary = withCapacity(entries.size());
  for (const Entry& entry : entries) dictionary->setObject(entry.key, entry.value);
  return dictionary;
}

Ref<ZLKDictionary> ZLKDictionary::withDictionary(const ZLKDictionary& dictionary) {
  auto copy = create();
  copy->entries_ = dictionary.entries_;
  return copy;
}

void ZLKDictionary::setObject(Ref<ZLKObject> key, Ref<ZLKObject> value) {
  for (Entry& entry : entries_)
    if (entry.key->isEqualTo(*key)) {
      entry.value = std::move(value);
      return;
    }
  entries_.push_back({std::move(key), std::move(value)});
}
void ZLKDictionary::setObject(const char* key, Ref<ZLKObject> value) {
  setObject(ZLKString::withCStringNoCopy(key), std::move(value));
}

ZLKObject* ZLKDictionary::findValue(const ZLKObject& key) const {
  for (const Entry& entry : entries_)
    if (entry.key->isEqualTo(key)) return entry.value.get();
  return nullptr;
}
ZLKObject* ZLKDictionary::getObject(const char* key) const { return findValue(ZLKString(key)); }

void ZLKDictionary::removeObject(const ZLKObject& key) {
  const auto found =
      std::ranges::find_if(entries_, [&](const Entry& entry) { return entry.key->isEqualTo(key); });
  if (found != entries_.end()) entries_.erase(found);
}

bool ZLKDictionary::isEqualTo(const ZLKObject& other) const {
  const auto* const dictionary = _ZLKDynamicCast<ZLKDictionary>(&other);
  return dictionary && getCount() == dictionary->getCount() &&
         std::ranges::all_of(entries_, [&](const Entry& entry) {
           const ZLKObject* const value = dictionary->findValue(*entry.key);
           return value && value->isEqualTo(*entry.value);
         });
}
