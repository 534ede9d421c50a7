// A hardware block of the display pipe. The pipe takes all its blocks through the same stations; a block overrides
// those where it has something to do, and writes registers through the stream only.
//
// A block knows no more of the pipe than PipeServices, and what it is given when it is made. So its test needs no pipe.
#pragma once
#include "display/framebuffer/swap_request.h"
#include "display/pipeline/properties.h"
#include "display/pipeline/register_stream.h"

namespace GXV {

struct PipeServices {
  virtual void request_kpe() = 0;  // something has changed that a frame must program

  VelkoRegisterStream stream;
  PropMgr properties;

 protected:
  ~PipeServices() = default;
};

class UPBlock : public PropertyOwner {
 public:
  explicit UPBlock(PipeServices& pipe) : pipe(pipe), stream(pipe.stream) {}
  UPBlock(const UPBlock&) = delete;

  virtual void did_boot() {}  // once, while the registers are still as the boot loader has left them
  virtual void did_power_on() { needs_full_program = true; }
  virtual bool verify_swap(const SwapRequest&) { return true; }  // outside the gate
  virtual GXVStatus program_frame(const SwapRequest&) { return GXV_OK; }

  GXVStatus property_changed(const RuntimeProperty&) override {
    settings_changed = true;
    pipe.request_kpe();
    return GXV_OK;
  }

 protected:
  ~UPBlock() = default;

  PipeServices& pipe;
  VelkoRegisterStream& stream;
  bool needs_full_program = false;  // the hardware has lost what was written
  bool settings_changed = false;    // since program_frame has last looked at the block's properties
};

}  // namespace GXV
