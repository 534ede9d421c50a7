// The functions of the link and of the display's service that a sink (sink.h) uses.
#pragma once
#include <span>

#include "display/av/elements/timing.h"
#include "display/av/link/compression.h"
#include "display/av/link/info_frame.h"
#include "display/av/sink/sink_description.h"

class SinkPort {
 public:
  virtual const ZLKObject* object() const = 0;  // the object that log messages refer to

  virtual u32 getTransport() const = 0;  // see PYXAVLinkType
  virtual bool is_dual_link() const { return false; }
  virtual u32 getPortID() const { return 0; }
  virtual IoStatus readI2C(u32 address, u32 offset, std::span<std::byte> to) = 0;
  virtual IoStatus validateLink(LinkRecord& link, u32 direction, u32 options) = 0;
  virtual CompressionCapabilities getDSCCapabilities(bool default_only) const = 0;
  virtual bool supportsSource(u32 kind, u32 direction) const = 0;

  // Receive data that the sink has read from the display.
  virtual void publish(const char* key, Ref<ZLKObject> value) = 0;  // a null `value` removes the property
  virtual void setPhysicalAddress(u16 address) = 0;
  virtual void notifyRemoved(const SinkTopology& topology) = 0;

  // Optional features of a link
  virtual bool supportsHDMITunneling() const { return false; }
  virtual bool supports_variable_refresh_rate() const { return false; }
  virtual bool supportsYCbCr420To444Conversion() const { return false; }
  virtual bool supportsYCbCr420To422Conversion() const { return false; }
  virtual bool supportsDownstreamTimings() const { return false; }
  virtual Ref<PYXAVVideoTimingElement> createDownstreamTiming(const PYXAVVideoTimingElement&) {
    return nullptr;
  }
  virtual bool validateTimingConversion(const TimingRecord& /*upstream*/, const TimingRecord& /*downstream*/,
                                        const ColourRecord&) {
    return false;
  }

 protected:
  ~SinkPort() = default;
};
