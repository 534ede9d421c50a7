// Writes objects as an XML property list, without line breaks. The document is whole at any time.
#pragma once
#include "kit/formats/serialize.h"

class ZLKXmlSerialize : public ZLKSerialize {
 public:
  ZLKXmlSerialize() : ZLKSerialize(0) { reset(); }

  bool addObject(ZLKObject& object) override;  // false: what was written until then stays
  void reset();

  const char* getBytes() const { return text_.data(); }   // terminated
  std::size_t getLength() const { return text_.size(); }  // with the terminator

 private:
  void insert(const char* text, std::size_t length);
  void insert(const char* text);
  void insert_escaped(const char* text);
  void insert_base64(std::span<const std::byte> data);
  [[gnu::format(printf, 2, 3)]] void insert_formatted(const char* format, ...);
  bool insert_key(const ZLKObject& key);

  std::vector<char> text_;
  std::size_t position_ = 0;  // of what comes next, before the end of the document
};
