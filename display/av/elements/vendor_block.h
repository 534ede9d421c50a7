// Vendor-specific data of a display.
#pragma once
#include <array>

#include "display/av/elements/element.h"

class PYXAVVSDBElement : public PYXAVElement {
  KIT_CLASS(PYXAVVSDBElement, PYXAVElement);

 public:
  using Vendor = std::array<u8, 3>;  // an IEEE identifier, in the byte order of the block

  PYXAVVSDBElement(const Vendor& vendor, u8 tag, u8 revision, Ref<ZLKData> payload)
      : vendor_(vendor), tag_(tag), revision_(revision), payload_(std::move(payload)) {}

  u32 getVendorID() const { return vendor_[0] | vendor_[1] << 8 | vendor_[2] << 16; }
  u32 getTag() const { return tag_; }
  u32 getRevision() const { return revision_; }
  const Ref<ZLKData>& getPayload() const { return payload_; }

  bool isReal() const override { return false; }  // vendor blocks have no score, so dictionaries omit it
  bool isEqual(const ZLKObject& other, bool compares_virtual) const;
  bool isEqualTo(const ZLKObject& other) const override { return isEqual(other, true); }
  Ref<ZLKDictionary> copyDictionary() const override;

 private:
  const Vendor vendor_;
  const u8 tag_, revision_;
  const Ref<ZLKData> payload_;  // may be null
};
