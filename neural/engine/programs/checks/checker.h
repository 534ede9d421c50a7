// Whether the host's programs, and the calls of their procedures, may be used. The log says what is wrong with them.
#pragma once
// needs: neural/engine/programs/checks
#include "neural/engine/programs/sections.h"

// Whether the sections lie in the host's memory. Nobody may look into them before.
bool verifyProgramSection(const ProgramLoad& record);

// All of the following.
bool verifyProgram(const ProgramSections& program);
bool verifyGenericSection(const BufferTable& buffers);
bool verifyOperationSection(const OperationTable& operations, u32* is_right = nullptr);
bool verifyProcedureSection(const ProcedureTable& procedures);
bool verifyKernelPropSection(const KernelPropertyTable& properties);
bool verifyDescriptorPropSection(const DescriptorTable& descriptors, const MemoryView& text);
// The chain of each operation.
bool verifyDescriptors(const DescriptorTable& descriptors, const MemoryView& text,
                       const OperationTable& operations);
// Each base address must be that of a single buffer.
bool verifyBAR(const ProgramSections& program);
bool checkBarEachQtxOp(const Operation& operation, const BufferTable& buffers, const ProgramBuffer& text,
                       const ProgramBuffer* kernel);  // null: there is none

// Whether a call brings the buffers that its program wants.
bool verifyProcedure(const ProgramSections& program, const ProcedureCall& call);
