// What turns the brightness that people see into what the panel is told. The display image has one of them, which
// registers as a service.
#pragma once
#include "kit/services/service.h"

class BrightnessUtil : public ZLKService {
  KIT_CLASS(BrightnessUtil, ZLKService);

 public:
  constexpr BrightnessUtil() = default;

  virtual u32 nitsToDBV(float /*nits*/) { return 0; }
  // Less for a bright picture; its average level is between 0 and 1.
  virtual u32 nitsToDBVWithPLC(float nits, float /*average_level*/) { return nitsToDBV(nits); }
  virtual float dbvToNits(u32 /*dbv*/) { return 0; }
  virtual IoStatus set_nits(float) { return IoStatus::ok; }  // of a display that has no value for it
  virtual IoStatus set_current(u32 /*setting*/) { return IoStatus::unsupported; }
  virtual float getLastNits() const { return 0; }  // that were turned into a value
  virtual bool processWhitepointCorrectionTable2(u32 version, u32* words, u32 count);
};
