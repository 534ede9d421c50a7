// The state of each section of the engine and of its banks. Nothing changes it yet.
#pragma once
#include <memory>

#include "neural/framework/objects/logger.h"

class CQtxHWState : public CObject {
 public:
  CQtxHWState(const char* name, CObject* parent, u32 nbrOfBanksIn, u32 nbrOfSectionsIn)
      : CObject(name, parent), banks_(nbrOfBanksIn), sections_(nbrOfSectionsIn) {
    ZQM_ASSERT(nbrOfBanksIn);
    ZQM_ASSERT(nbrOfSectionsIn);
  }

  void Info(PrintFunction out) const override {
    CObject::Info(out);
    for (u32 i = 0; i < sections_; ++i) out("sectionState[%d] = %d\n", i, sectionState[i].state);
    for (u32 i = 0; i < sections_; ++i)
      for (u32 j = 0; j < banks_; ++j) out("bankState[%d][%d] = %d\n", i, j, bankState[i * banks_ + j].state);
  }

 private:
  struct State {
    u32 state = 0;
    u32 tag = 0x554E4B4E;  // "UNKN"
  };
  const u32 banks_, sections_;
  const std::unique_ptr<State[]> sectionState{new State[sections_]}, bankState{new State[sections_ * banks_]};
};
