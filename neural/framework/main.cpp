#include "neural/framework/platform_environment.h"

int main() {
  static CPlatformEnvironment environment;
  environment.Idle();
}
