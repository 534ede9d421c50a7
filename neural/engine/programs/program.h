// A program that the host has loaded, as far as we need it: read once, checked, and from then on ours.
#pragma once
#include "neural/framework/memory/host_memory.h"
#include "neural/protocol/program.h"

class Program {
 public:
  struct EngineOperation {
    u32 descriptor_count;
    u32 first, first_size;  // the first one's place in the text section
    u32 bar_count;
    Operation::Bar bars[Operation::kMostBars];
  };

  // False: it is refused, and the log says why.
  bool load(const ProgramLoad& record);

  u32 operation_count() const { return operation_count_; }
  const EngineOperation& operation(u32 index) const { return operations_[index]; }
  u64 text() const { return text_.address; }

  // The operation of a call, with the engine's base addresses for it; null: the call is refused.
  const EngineOperation* prepare(const ProcedureCall& call, u32 (&bars)[Operation::kMostBars]) const;

 private:
  struct Section {
    u32 index;
    u64 address, size;
  };
  bool load_buffers(const ProgramBuffer& section);
  bool load_operations(const ProgramLoad& record);
  bool load_operation(const Operation& from, const HostMemory& properties, const HostMemory& text,
                      EngineOperation& operation);
  bool load_procedures(const ProgramBuffer& section);
  bool check_buffers(const ProcedureCall& call) const;
  const Section* find_buffer(u32 index) const;  // null also if several have this number

  Section text_, kernel_;  // no kernel: size 0
  Section buffers_[GenericSection::kMostBuffers];
  u32 buffer_count_;
  EngineOperation operations_[Operation::kMost];
  u32 operation_count_;
  u32 procedures_[Procedure::kMost];  // their operations
  u32 procedure_count_;
};
