// What the host can have written into its files of the programs that it loads, for whoever looks for a fault in them.
#pragma once
#include "neural/protocol/program.h"

void SaveProgram(const ProgramLoad& prog);
void SaveProcedureCall(const ProcedureCall& call);
void SaveStatsBuffer(const ProcedureCall& call);
