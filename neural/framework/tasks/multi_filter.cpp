#include "neural/framework/tasks/multi_filter.h"

CMultiFilter::CMultiFilter(const char* name, CObject* parent, int priority, u64 in_channels, u64 out_channels,
                           u64 in_ports, u64 out_ports, u64 inputs_per_port, u64 outputs_per_port,
                           u64 buffer_pools_per_port)
    : CIOObject(name, parent, priority, in_channels * in_ports * inputs_per_port,
                out_channels * out_ports * outputs_per_port,
                out_channels * out_ports * buffer_pools_per_port),
      in_channels_(in_channels),
      out_channels_(out_channels),
      in_ports_(in_ports),
      out_ports_(out_ports),
      inputs_per_port_(inputs_per_port),
      outputs_per_port_(outputs_per_port),
      buffer_pools_per_port_(buffer_pools_per_port) {
  enable_inputs(0, max_inputs(), false);
}

int CMultiFilter::ChannelStop(u64 channel, int milliseconds) {
  sCIOObjectCmd command(kStopChannel, inputs_of(channel));
  const int result = Cmd(&command, milliseconds);
  if (result != 0) {
    ZQM_WARNING(*this, "%s [ch %zu]: ChannelStop timed out!", name(), std::size_t{channel});
    Info(CLogger::Log);
  }
  return result;
}

u64 CMultiFilter::InputChannelGet(u64 input) const { return channel_size() ? input / channel_size() : 0; }
u64 CMultiFilter::InputPortGet(u64 input) const {
  return channel_size() ? input % channel_size() / inputs_per_port_ : 0;
}

void CMultiFilter::Info(PrintFunction out) const {
  CIOObject::Info(out);
  out("  IN Channels = %zu\n", std::size_t{in_channels_});
  out("    Max ports = %zu\n", std::size_t{in_ports_});
  out("    Max inputs = %zu\n", std::size_t{inputs_per_port_});
  out("  OUT Channels = %zu\n", std::size_t{out_channels_});
  out("    Max ports = %zu\n", std::size_t{out_ports_});
  out("    Max outputs = %zu\n", std::size_t{outputs_per_port_});
  out("    Max buffer pools = %zu\n", std::size_t{buffer_pools_per_port_});
}
