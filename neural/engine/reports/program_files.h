// Saves programs and calls to files of the host, for debugging.
#pragma once
#include "neural/protocol/program.h"

void SaveProgram(const ProgramLoadCommand& prog);
void SaveProcedureCall(const ProcedureCall& call);
void SaveStatsBuffer(const ProcedureCall& call);
