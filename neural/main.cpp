#include "neural/engine/control/controller.h"

int main() {
  static CPlatformEnvironment environment;
  static CQTXController controller(environment);
  environment.Idle();
}
