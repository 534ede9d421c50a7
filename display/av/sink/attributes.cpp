/*
 * Collects what a display reports in dictionaries and publishes part of it through the port.
 * Objects given to `publishObject` go to the port and into `video` and `audio`, and `reset` later
 * reads the keys of `video` to know what to clear. White points, chromaticity and product
 * attributes are nested in `display` instead. The free functions build values for such
 * dictionaries.
 */
#include "display/av/sink/attributes.h"

#include <cstdio>

#include "display/av/base/dictionary.h"

void SinkAttributes::reset() {
  // `video` contains the keys of everything that `publishObject` has published.
  for (const auto& [key, value] : *video)
    port.publish(static_cast<const ZLKString&>(*key).getCStringNoCopy(), nullptr);
  // Cleared by name, whether or not `video` contains these keys.
  for (const char* const key :
       {"Physical Address", "MaxTMDSClock", "MaxTMDSCharacterRate", "MaxTMDSClockDivisor"})
    port.publish(key, nullptr);
  // Comes last, since the loop over `video` needs its keys. The references are const, so the
  // dictionaries are emptied rather than replaced.
  for (const auto& each : {display, product_edid, product_display_id, video, audio, audio_processing})
    each->flushCollection();
}

void SinkAttributes::publishObject(const char* key, const Ref<ZLKObject>& object) {
  video->setObject(key, object);
  audio->setObject(key, object);
  port.publish(key, object);
}

ZLKDictionary* SinkAttributes::dictionary(const char* key) const {
  return _ZLKDynamicCast<ZLKDictionary>(display->getObject(key));
}

// A missing attribute, or one of another type, counts as no match. Only the low 16 bits of the
// stored number are compared, so 0x1AE2D matches 0xAE2D.
bool SinkAttributes::matchesSinkProduct(const char* manufacturer, u16 product) const {
  const auto* const maker = _ZLKDynamicCast<ZLKString>(product_edid->getObject("ManufacturerID"));
  const auto* const number = _ZLKDynamicCast<ZLKNumber>(product_edid->getObject("ProductID"));
  return maker && maker->isEqualToCString(manufacturer) && number && (number->getValue() & 0xFFFF) == product;
}

// If the display is driven in two halves, sets bit 15 of the manufacturer's number.
void SinkAttributes::updateProductAttributes(const SinkTopology& topology) {
  constexpr u32 kOwn = 0x610, kUnknown = 0x756E'6B6E, kHalf = 0x8000;
  constexpr const char* kMaker = "LegacyManufacturerID";
  const auto* const maker = _ZLKDynamicCast<ZLKNumber>(product_edid->getObject(kMaker));
  // For example, 0x1234 becomes 0x9234. A second call leaves that number as it is, because the bit
  // is already set.
  if (maker && maker->getValue() != kOwn && maker->getValue() != kUnknown && topology.is_tiled())
    product_edid->setObject(kMaker, ZLKNumber::withNumber(maker->getValue() | kHalf));
  // Attributes from the DisplayID take precedence; those from the EDID are used only if there are
  // none.
  if (product_display_id->getCount() == 0) {
    display->setObject("ProductAttributes", product_edid);
    return;
  }
  // Must follow the change above, so that the DisplayID's attributes get the number with bit 15
  // set.
  PYXAV::setDictionaryObject(product_display_id.get(), kMaker, product_edid->getObject(kMaker));
  display->setObject("ProductAttributes", product_display_id);
}

Ref<ZLKDictionary> whitePointDictionary(const Chromaticity& white, u32 gamma) {
  // Zero in either coordinate counts as no white point. `addWhitePoint` then leaves `display`
  // unchanged.
  if (!white.x || !white.y) return nullptr;
  auto point = ZLKDictionary::create();
  PYXAV::setDictionaryNumber(point.get(), "X", white.x);
  PYXAV::setDictionaryNumber(point.get(), "Y", white.y);
  if (gamma) PYXAV::setDictionaryNumber(point.get(), "Gamma", gamma);
  return point;
}

void SinkAttributes::addWhitePoint(const Chromaticity& white, u32 gamma, bool is_default) {
  const auto point = whitePointDictionary(white, gamma);
  if (!point) return;
  // The array is created with the first white point, so the key is absent if the display reports
  // none.
  auto points = Ref<ZLKArray>(_ZLKDynamicCast<ZLKArray>(display->getObject("WhitePoints")));
  if (!points) display->setObject("WhitePoints", points = ZLKArray::create());
  points->setObject(point);
  if (is_default) display->setObject("DefaultWhitePoint", point);
}

void SinkAttributes::setChromaticity(const char* key, const Chromaticity& red, const Chromaticity& green,
                                     const Chromaticity& blue) {
  const auto primaries = ZLKDictionary::create();
  const struct {
    const char* key;
    const Chromaticity& primary;
  } all[] = {{"Red", red}, {"Green", green}, {"Blue", blue}};
  for (const auto& [name, primary] : all) {
    const auto point = ZLKDictionary::create();
    PYXAV::setDictionaryNumber(point.get(), "X", primary.x);
    PYXAV::setDictionaryNumber(point.get(), "Y", primary.y);
    primaries->setObject(name, point);
  }
  display->setObject(key, primaries);
}

void setManufacturerID(ZLKDictionary& to, std::array<u8, 3> id, bool has_letters) {
  // Holds the longer form, eight characters and the final null. The bytes {0x03, 0x0C, 0x00}
  // become "00-0c-03".
  char text[12];
  if (has_letters)
    std::snprintf(text, sizeof text, "%c%c%c", id[0], id[1], id[2]);
  else
    std::snprintf(text, sizeof text, "%02x-%02x-%02x", id[2], id[1], id[0]);
  PYXAV::setDictionaryString(&to, "ManufacturerID", text);
}

// Reads the bytes in big-endian order: 0x12, 0x34 give 0x1234. The last group has 12 digits, too
// many for a u32, so it is printed as 4 and 8 digits from two numbers. The text has 36 characters
// and a final null.
Ref<ZLKString> uuid_string(std::span<const u8, 16> bytes) {
  const auto number = [&](u32 first, u32 count) {
    u32 value = 0;
    for (u32 i = 0; i < count; ++i) value = value << 8 | bytes[first + i];
    return value;
  };
  char text[40];
  std::snprintf(text, sizeof text, "%08X-%04X-%04X-%04X-%04X%08X", number(0, 4), number(4, 2), number(6, 2),
                number(8, 2), number(10, 2), number(12, 4));
  return ZLKString::withCString(text);
}
