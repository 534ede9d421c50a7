// An IO object with a hierarchy of inputs and outputs: channels consist of ports, and ports of pins. Input channels are
// initially stopped.
#pragma once
#include "neural/framework/tasks/io_object.h"

class CMultiFilter : public CIOObject {
 public:
  CMultiFilter(const char* name, CObject* parent, int priority, u64 in_channels, u64 out_channels,
               u64 in_ports, u64 out_ports, u64 inputs_per_port, u64 outputs_per_port,
               u64 buffer_pools_per_port);

  int BindInput(u64 channel, u64 port, u64 pin, CPipe* pipe) {
    return send(kBindInput, Binding{InputIndexGet(channel, port, pin), pipe});
  }
  int ChannelStart(u64 channel) { return send(kStartChannel, inputs_of(channel)); }
  int ChannelStop(u64 channel, int milliseconds);

  virtual u64 InputIndexGet(u64 channel, u64 port, u64 pin) const {
    return pin + (port + channel * in_ports_) * inputs_per_port_;
  }
  virtual u64 InputChannelGet(u64 input) const;
  virtual u64 InputPortGet(u64 input) const;
  void Info(PrintFunction out) const override;

 private:
  u64 channel_size() const { return in_ports_ * inputs_per_port_; }
  ChannelInputs inputs_of(u64 channel) const { return {channel, channel * channel_size(), channel_size()}; }

  const u64 in_channels_, out_channels_, in_ports_, out_ports_;
  const u64 inputs_per_port_, outputs_per_port_, buffer_pools_per_port_;
};
