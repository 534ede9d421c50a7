// "wakehint": the wearer is about to look at the watch. The gesture service publishes here, so that whoever wants to be
// ready early needs to know of no gestures.
#include "hub/framework/services/table.h"

namespace {
class WakeHints final : public HMXService {};
constinit WakeHints hints;
}  // namespace

SERVICE(wake_hint, hints);
