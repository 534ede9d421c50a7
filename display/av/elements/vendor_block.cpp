/*
 * Compares vendor blocks and exports them as dictionaries, which extend the dictionary of the base
 * class.
 */
#include "display/av/elements/vendor_block.h"

#include "display/av/base/dictionary.h"

bool PYXAVVSDBElement::isEqual(const ZLKObject& object, bool compares_virtual) const {
  const auto* const other = _ZLKDynamicCast<PYXAVVSDBElement>(&object);
  // An object of another class leaves `other` null and is unequal. Two missing payloads are equal,
  // but a missing one differs from a present one.
  return other && vendor_ == other->vendor_ && tag_ == other->tag_ && revision_ == other->revision_ &&
         (payload_ ? other->payload_ && payload_->isEqualTo(*other->payload_) : !other->payload_) &&
         (!compares_virtual || is_virtual() == other->is_virtual());
}

Ref<ZLKDictionary> PYXAVVSDBElement::copyDictionary() const {
  const auto dictionary = PYXAVElement::copyDictionary();
  ZLKDictionary* const to = dictionary.get();
  PYXAV::setDictionaryNumber(to, "ElementType", static_cast<u32>(Type::vendor_block));
  // Stores the three bytes in block order, not the number that `getVendorID` builds.
  PYXAV::setDictionaryData(to, "VendorID", vendor_.data(), sizeof vendor_);
  PYXAV::setDictionaryNumber(to, "Tag", tag_);
  PYXAV::setDictionaryNumber(to, "Revision", revision_);
  PYXAV::setDictionaryObject(to, "Payload", payload_);
  return dictionary;
}
