// Functions that add plain values to dictionaries and arrays. They do nothing if the dictionary is null. Keys are not
// copied and must outlive the dictionary.
#pragma once
#include "common/io_status.h"
#include "kit/objects/collections.h"
#include "kit/objects/serialize.h"

namespace PYXAV {
inline void setDictionaryObject(ZLKDictionary* dictionary, const char* key, Ref<ZLKObject> object) {
  if (dictionary && key && object) dictionary->setObject(key, std::move(object));
}
inline void setDictionaryNumber64(ZLKDictionary* dictionary, const char* key, u64 value) {
  setDictionaryObject(dictionary, key, ZLKNumber::withNumber(value));
}
inline void setDictionaryNumber(ZLKDictionary* dictionary, const char* key, u32 value) {
  setDictionaryNumber64(dictionary, key, value);
}
inline void setDictionaryString(ZLKDictionary* dictionary, const char* key, const char* text) {
  if (text) setDictionaryObject(dictionary, key, ZLKString::withCString(text));
}
inline void setDictionaryBoolean(ZLKDictionary* dictionary, const char* key, bool value) {
  setDictionaryObject(dictionary, key, zlk_boolean(value));
}
inline void setDictionaryData(ZLKDictionary* dictionary, const char* key, const void* bytes, u32 length) {
  if (bytes && length != ~0u)
    setDictionaryObject(dictionary, key, ZLKData::withBytes({static_cast<const std::byte*>(bytes), length}));
}

inline void appendObject(ZLKArray* array, Ref<ZLKObject> object) {
  if (array && object) array->setObject(std::move(object));
}
inline void appendNumber64(ZLKArray* array, u64 value) { appendObject(array, ZLKNumber::withNumber(value)); }
inline void appendNumber(ZLKArray* array, u32 value) { appendNumber64(array, value); }

// Serialize the result of a callback that calculates a property when the host reads it.
inline bool serializeBoolean(ZLKSerialize& output, bool value) {
  return output.addObject(*zlk_boolean(value));
}
bool serializeError(ZLKSerialize& output, IoStatus status);
// `get` stores the value and returns a status. If `get` fails, the host reads the status instead of the value.
template <typename Get>
Ref<ZLKObject> computed_boolean(Get get) {
  return ZLKSerializer::withCallback([get](ZLKSerialize& output) {
    bool value = false;
    const IoStatus status = get(value);
    return status == IoStatus::ok ? serializeBoolean(output, value) : serializeError(output, status);
  });
}
}  // namespace PYXAV
