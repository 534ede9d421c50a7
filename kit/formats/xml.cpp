#include "kit/formats/xml.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>

void ZLKXmlSerialize::reset() {
  constexpr char kEnd[] = "</plist>";
  text_.assign(1, 0);
  position_ = 0;
  insert("<?xml version=\"1.0\" encoding=\"UTF-8\"?> <!DOCTYPE plist> <plist version=\"1.0\">");
  insert(kEnd);
  position_ -= sizeof kEnd - 1;
}

void ZLKXmlSerialize::insert(const char* text, std::size_t length) {
  text_.insert(text_.begin() + static_cast<std::ptrdiff_t>(position_), text, text + length);
  position_ += length;
}
void ZLKXmlSerialize::insert(const char* text) { insert(text, std::strlen(text)); }

void ZLKXmlSerialize::insert_formatted(const char* format, ...) {
  char text[64];
  std::va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  insert(text);
}

void ZLKXmlSerialize::insert_escaped(const char* text) {
  for (;; ++text) {
    const std::size_t plain = std::strcspn(text, "&<>");
    insert(text, plain);
    text += plain;
    if (!*text) return;
    switch (*text) {
      case '&': insert("&amp;"); break;
      case '<': insert("&lt;"); break;
      default: insert("&gt;"); break;
    }
  }
}

void ZLKXmlSerialize::insert_base64(std::span<const std::byte> data) {
  constexpr char kDigits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  constexpr std::size_t kGroup = 3;  // three bytes become four digits with 6 bits each
  for (; !data.empty(); data = data.subspan(std::min(kGroup, data.size()))) {
    u32 bits = 0;
    for (std::size_t i = 0; i < kGroup; ++i) {
      const u8 byte = i < data.size() ? static_cast<u8>(data[i]) : 0;
      bits = bits << 8 | byte;
    }
    char digits[4];
    for (std::size_t i = 0; i < std::size(digits); ++i) {
      const u32 digit = bits >> (18 - 6 * i) & 63;
      digits[i] = i <= data.size() ? kDigits[digit] : '=';
    }
    insert(digits, sizeof digits);
  }
}

bool ZLKXmlSerialize::insert_key(const ZLKObject& key) {
  insert("<key>");
  if (const auto* const text = _ZLKDynamicCast<ZLKString>(&key))
    insert_escaped(text->getCStringNoCopy());
  else if (const auto* const number = _ZLKDynamicCast<ZLKNumber>(&key))
    insert_formatted("%llu", static_cast<unsigned long long>(number->getValue()));
  else
    return false;
  insert("</key>");
  return true;
}

bool ZLKXmlSerialize::addObject(ZLKObject& object) {
  if (const auto* const dictionary = _ZLKDynamicCast<ZLKDictionary>(&object)) {
    insert("<dict>");
    for (const auto& [key, value] : *dictionary)
      if (!insert_key(*key) || !addObject(*value)) return false;
    insert("</dict>");
  } else if (const auto* const array = _ZLKDynamicCast<ZLKArray>(&object)) {
    insert("<array>");
    for (const auto& element : *array)
      if (!addObject(*element)) return false;
    insert("</array>");
  } else if (&object == ZLKTrue() || &object == ZLKFalse()) {
    insert(&object == ZLKTrue() ? "<true/>" : "<false/>");
  } else if (const auto* const number = _ZLKDynamicCast<ZLKNumber>(&object)) {
    insert_formatted("<integer>%#llx</integer>", static_cast<unsigned long long>(number->getValue()));
  } else if (const auto* const text = _ZLKDynamicCast<ZLKString>(&object)) {
    insert("<string>");
    insert_escaped(text->getCStringNoCopy());
    insert("</string>");
  } else if (const auto* const data = _ZLKDynamicCast<ZLKData>(&object)) {
    insert("<data>");
    insert_base64(data->bytes());
    insert("</data>");
  } else {
    return false;
  }
  return true;
}
