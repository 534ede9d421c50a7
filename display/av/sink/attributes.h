// What a display has told about itself, as the host reads it.
#pragma once
#include "display/av/sink/port.h"

struct SinkAttributes {
  explicit SinkAttributes(SinkPort& port) : port(port) {}
  void reset();

  // To the interfaces of pictures and of sounds, and to the service itself.
  void publishObject(const char* key, const Ref<ZLKObject>& object);
  void publishString(const char* key, const char* text) { publishObject(key, ZLKString::withCString(text)); }
  void publishNumber(const char* key, u32 value) { publishObject(key, ZLKNumber::withNumber(value)); }

  // Whether the display is a certain product, by its EDID.
  bool matchesSinkProduct(const char* manufacturer, u16 product) const;
  void updateProductAttributes(const SinkTopology& topology);

  void addWhitePoint(const Chromaticity& white, u32 gamma, bool is_default);
  void setChromaticity(const char* key, const Chromaticity& red, const Chromaticity& green,
                       const Chromaticity& blue);
  ZLKDictionary* dictionary(const char* key) const;  // of the display's; null: there is none

  SinkPort& port;
  const Ref<ZLKDictionary> display = ZLKDictionary::create(), product_edid = ZLKDictionary::create(),
                           product_display_id = ZLKDictionary::create(), video = ZLKDictionary::create(),
                           audio = ZLKDictionary::create(), audio_processing = ZLKDictionary::create();
};

// A maker by its three letters, or by the three bytes that an authority gave it, of which the last comes first.
void setManufacturerID(ZLKDictionary& to, std::array<u8, 3> id, bool has_letters);
Ref<ZLKDictionary> whitePointDictionary(const Chromaticity& white,
                                        u32 gamma);  // null: there is no such point
Ref<ZLKString> uuid_string(std::span<const u8, 16> bytes);
