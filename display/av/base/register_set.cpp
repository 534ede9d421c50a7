#include "display/av/base/register_set.h"

#include "display/av/base/dictionary.h"

Ref<PYXAVRegisterSet> PYXAVRegisterSet::create(const char* name, const Range& range, Reader reader) {
  if (!name || !range.size || !range.count || range.offset % range.size) return nullptr;
  return make<PYXAVRegisterSet>(name, range, std::move(reader));
}

bool PYXAVRegisterSet::serialize(ZLKSerialize& output) {
  const auto dictionary = ZLKDictionary::create();
  ZLKDictionary* const to = dictionary.get();
  PYXAV::setDictionaryString(to, "RegisterSetName", name_);
  std::vector<std::byte> bytes(range_.count * range_.size);
  if (reader_(range_, bytes) == IoStatus::ok)
    PYXAV::setDictionaryData(to, "RegisterSetData", bytes.data(), static_cast<u32>(bytes.size()));
  PYXAV::setDictionaryNumber(to, "RegisterSetType", range_.type);
  PYXAV::setDictionaryNumber64(to, "RegisterSetDeviceAddress", range_.device_address);
  PYXAV::setDictionaryNumber64(to, "RegisterSetOffset", range_.offset);
  PYXAV::setDictionaryNumber64(to, "RegisterCount", range_.count);
  PYXAV::setDictionaryNumber64(to, "RegisterSize", range_.size);
  return dictionary->serialize(output);
}

void RegisterSetOwner::addRegisterSet(const char* name, const PYXAVRegisterSet::Range& range,
                                      PYXAVRegisterSet::Reader reader) {
  PYXAV::appendObject(register_sets_.get(), PYXAVRegisterSet::create(name, range, std::move(reader)));
}
