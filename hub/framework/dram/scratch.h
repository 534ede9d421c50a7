// Large buffers in the system's DRAM, initialized to zero. Mapping them takes some time, so they are only accessible
// while a DRAMScratch object exists. The DRAM must be powered during that time. Example:
//
//   DRAM_SCRATCH constinit Rings rings;
//   ...
//   const DRAMScratch mapped;
//   rings.push(entry);
#pragma once

#define DRAM_SCRATCH [[gnu::section(".bss.dram_scratch")]]

class DRAMScratch {  // there can be one at a time
 public:
  DRAMScratch();
  ~DRAMScratch();
  DRAMScratch(const DRAMScratch&) = delete;
};
