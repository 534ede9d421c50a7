// Objects that are attached to a sensor: stages of its pipeline, and objects that need every sample of the chip. If an
// image has drivers for several alternative chips, each driver can attach objects to the same sensor; the driver that
// has found its chip then removes the objects of the other drivers.
#pragma once
#include "common/list.h"
#include "hub/framework/run_loops/run_loop.h"

class FervonSensor;

class SensorObserver {  // no image has an observer
 public:
  virtual void on_sensor_ready(FervonSensor&, RunLoop&) {}
  virtual void on_raw_frame(u64 /*time*/, s32 /*x*/, s32 /*y*/, s32 /*z*/, bool /*is_valid*/) {}

 protected:
  ~SensorObserver() = default;
};

template <typename Object>
class AttachmentList {
 public:
  void attach(Object& object, const void* owner) { list_.append(new Attachment(object, owner)); }
  void remove_all_not_owned_by(const void* owner) {
    for (Attachment& attachment : list_) {
      if (attachment.owner == owner) continue;
      list_.remove(&attachment);
      delete &attachment;
    }
  }
  template <typename Use>
  void for_each(Use use) const {
    for (const Attachment& attachment : list_) use(attachment.object);
  }
  bool is_empty() const { return list_.is_empty(); }

 private:
  struct Attachment : Link<Attachment> {
    Attachment(Object& object, const void* owner) : object(object), owner(owner) {}
    Object& object;
    const void* const owner;
  };

  List<Attachment, Attachment> list_;
};
