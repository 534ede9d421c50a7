// A processor whose firmware is loaded by the hub. Its driver derives from this class and overrides the steps that
// differ:
//
//   KSQMemorySource source(image);
//   if (dsp.powerUp() == KSQ_ST_OK) status = dsp.load(source);
#pragma once
#include <array>

#include "hub/framework/firmware/image_format.h"
#include "hub/framework/firmware/segment_mapper.h"
#include "kernel/devices/device.h"

class KSQFirmwareDevice {
 public:
  struct PowerDomains {  // numbers of the power domains in the power manager; 0: no such domain
    u32 main, second;
  };

  constexpr KSQFirmwareDevice(KSQSegmentMapper& mapper, const PowerDomains& domains)
      : mapper_(mapper), domains_(domains) {}
  KSQFirmwareDevice(const KSQFirmwareDevice&) = delete;

  // Only loads the firmware; the driver starts the processor.
  virtual KSQ_status load(KSQFirmwareSource& source);
  virtual KSQ_status powerUp();
  virtual KSQ_status powerDown();
  virtual KSQ_status reset();

  // These functions return the identification of the last loaded image.
  const char* name() const { return name_; }
  const char* second_firmware_name() const { return second_name_; }
  const std::array<u8, 16>& uuid() const { return uuid_; }

 protected:
  ~KSQFirmwareDevice();

  // The driver can override these functions to act before and after each step of the load. An error status ends the
  // load.
  virtual KSQ_status willLoad(KSQFirmwareSource&) { return KSQ_ST_OK; }
  virtual KSQ_status didLoad() { return KSQ_ST_OK; }
  virtual KSQ_status willLoadSegment(KSQFirmwareSegment&) { return KSQ_ST_OK; }
  virtual KSQ_status didLoadSegment(KSQFirmwareSegment&) { return KSQ_ST_OK; }
  // Called with the area of the loaded image that contains its records (FirmwareRecord), and with the size of the first
  // segment.
  virtual KSQ_status processRecords(std::span<std::byte>, u64) { return KSQ_ST_OK; }
  // Sets the argument to the identifier that the hub writes into the loaded firmware. If it stays 0, nothing is
  // written.
  virtual KSQ_status identify(u64&) { return KSQ_ST_OK; }

 private:
  class SegmentLoader;

  KSQ_status read_identity(std::span<const KSQFirmwareSegment> segments);
  KSQ_status process_firmware_records(std::span<std::byte> first, const FirmwareIdentity& identity,
                                      bool is_segmented);
  static void free_name(const char* name);
  void store_name(const char*& name, u64 start, u32 offset);

  KSQSegmentMapper& mapper_;
  const PowerDomains domains_;
  const char *name_ = kUnknownName, *second_name_ = kUnknownName;
  std::array<u8, 16> uuid_{};

  static constexpr char kUnknownName[] = "?";
};
