#include "display/av/elements/element.h"

#include "display/av/base/dictionary.h"

Ref<ZLKDictionary> PYXAVElement::copyDictionary() const {
  const auto dictionary = ZLKDictionary::create();
  if (isReal()) PYXAV::setDictionaryNumber(dictionary.get(), "Score", score_);
  PYXAV::setDictionaryNumber64(dictionary.get(), "ID", id_);
  PYXAV::setDictionaryBoolean(dictionary.get(), "IsVirtual", is_virtual_);
  return dictionary;
}
