#include "sense/variants/second_generation/sequencers.h"

#include "kernel/crash.h"
#include "sense/platform/devices.h"
#include "sense/platform/sequencers.h"
#include "sense/platform/startup.h"

u32 scm_block_init(u32 block) {
  struct SequencerWithLink {
    SerialInterface& link;
    Sequencer& sequencer;
  };
  static constexpr SequencerWithLink kBlocks[] = {{crown_serial_interface, crown_sequencer},
                                                  {serial_interface, sequencer}};
  if (block >= std::size(kBlocks)) return ~0u;
  const auto& [link, sequencer] = kBlocks[block];
  if (!sequencer.table) start_sequencer(link, sequencer);
  return 0;
}

namespace {
bool start() {
  if (scm_block_init(1)) KSQ_abort("[app]: tscm initialization failure");
  if (scm_block_init(0)) KSQ_abort("[app]: mscm initialization failure");
  return true;
}
}  // namespace

REGISTER_START(sequencer, start);
