// What a display reports about itself, as dictionaries for the host.
#pragma once
#include "display/av/sink/port.h"

struct SinkAttributes {
  explicit SinkAttributes(SinkPort& port) : port(port) {}
  void reset();

  // Set the same property of the video interface, of the audio interface and of the display's service.
  void publishObject(const char* key, const Ref<ZLKObject>& object);
  void publishString(const char* key, const char* text) { publishObject(key, ZLKString::withCString(text)); }
  void publishNumber(const char* key, u32 value) { publishObject(key, ZLKNumber::withNumber(value)); }

  // Returns whether the EDID comes from a display with this manufacturer and product number.
  bool matchesSinkProduct(const char* manufacturer, u16 product) const;
  void updateProductAttributes(const SinkTopology& topology);

  void addWhitePoint(const Chromaticity& white, u32 gamma, bool is_default);
  void setChromaticity(const char* key, const Chromaticity& red, const Chromaticity& green,
                       const Chromaticity& blue);
  ZLKDictionary* dictionary(const char* key) const;  // one of the display's dictionaries, or null

  SinkPort& port;
  const Ref<ZLKDictionary> display = ZLKDictionary::create(), product_edid = ZLKDictionary::create(),
                           product_display_id = ZLKDictionary::create(), video = ZLKDictionary::create(),
                           audio = ZLKDictionary::create(), audio_processing = ZLKDictionary::create();
};

// Sets a manufacturer by its three letters, or by its three-byte IEEE identifier with the last byte first.
void setManufacturerID(ZLKDictionary& to, std::array<u8, 3> id, bool has_letters);
// Returns null if there is no white point.
Ref<ZLKDictionary> whitePointDictionary(const Chromaticity& white, u32 gamma);
Ref<ZLKString> uuid_string(std::span<const u8, 16> bytes);
