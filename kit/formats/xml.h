// Writes objects as an XML property list without line breaks. The document is complete after each added object.
#pragma once
#include "kit/objects/serialize.h"

class ZLKXmlSerialize : public ZLKSerialize {
 public:
  ZLKXmlSerialize() : ZLKSerialize(0) { reset(); }

  bool addObject(ZLKObject& object) override;  // if it returns false, the previous content is kept
  void reset();

  const char* getBytes() const { return text_.data(); }   // with a terminating zero
  std::size_t getLength() const { return text_.size(); }  // including the terminating zero

 private:
  void insert(const char* text, std::size_t length);
  void insert(const char* text);
  void insert_escaped(const char* text);
  void insert_base64(std::span<const std::byte> data);
  [[gnu::format(printf, 2, 3)]] void insert_formatted(const char* format, ...);
  bool insert_key(const ZLKObject& key);

  std::vector<char> text_;
  std::size_t position_ = 0;  // where the next object is inserted, before the end of the document
};
