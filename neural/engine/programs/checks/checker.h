// Checks the host's programs and the calls of their procedures. Errors are logged.
#pragma once
// needs: neural/engine/programs/checks
#include "neural/engine/programs/sections.h"

// Checks that the sections are in the host's memory. Must be called before their content is read.
bool verifyProgramSection(const ProgramLoadCommand& record);

// Performs all of the following checks.
bool verifyProgram(const ProgramSections& program);
bool verifyGenericSection(const BufferTable& buffers);
bool verifyOperationSection(const OperationTable& operations, u32* is_valid = nullptr);
bool verifyProcedureSection(const ProcedureTable& procedures);
bool verifyKernelPropSection(const KernelPropertyTable& properties);
bool verifyDescriptorPropSection(const DescriptorTable& descriptors, const MemoryView& text);
// Checks the descriptor chain of each operation.
bool verifyDescriptors(const DescriptorTable& descriptors, const MemoryView& text,
                       const OperationTable& operations);
// Each base address must refer to exactly one buffer.
bool verifyBAR(const ProgramSections& program);
bool checkBarEachQtxOp(const Operation& operation, const BufferTable& buffers, const ProgramBuffer& text,
                       const ProgramBuffer* kernel);  // null: the program has no kernel section

// Checks that a call provides the buffers that its program needs.
bool verifyProcedure(const ProgramSections& program, const ProcedureCall& call);
