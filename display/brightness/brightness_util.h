// Base class of the service that converts a brightness in nits to the value of the panel. The display image registers
// an instance of one of its subclasses.
#pragma once
#include "kit/services/service.h"

class BrightnessUtil : public ZLKService {
  KIT_CLASS(BrightnessUtil, ZLKService);

 public:
  constexpr BrightnessUtil() = default;

  virtual u32 nitsToDBV(float /*nits*/) { return 0; }
  // Returns a smaller value for bright pictures. `average_level` is from 0 to 1.
  virtual u32 nitsToDBVWithPLC(float nits, float /*average_level*/) { return nitsToDBV(nits); }
  virtual float dbvToNits(u32 /*dbv*/) { return 0; }
  // Set the brightness of displays that are not controlled by a brightness value (DBV).
  virtual IoStatus set_nits(float) { return IoStatus::ok; }
  virtual IoStatus set_panel_current(u32 /*setting*/) { return IoStatus::unsupported; }
  virtual float getLastNits() const { return 0; }  // the last brightness that was converted
  virtual bool processWhitepointCorrectionTable2(u32 version, u32* words, u32 count);
};
