#include "display/pipeline/properties.h"

#include <utility>

namespace GXV {

RuntimeProperty* PropMgr::find(u32 id) const {
  id &= 0xFF;  // the rest of what the host sends has no meaning
  return id < properties_.size() ? properties_[id] : nullptr;
}

GXVStatus PropMgr::setProp(u32 id, PropertyType type, u32 value) {
  RuntimeProperty* const property = find(id);
  if (!property) return GXV_UNSUPPORTED;
  if (property->type != type) return GXV_ERROR;
  const u32 before = std::exchange(property->value, value);
  if (before == value) return GXV_OK;
  const GXVStatus status = property->owner.property_changed(*property);
  if (status != GXV_OK) property->value = before;
  return status;
}

u32 PropMgr::getVal(u32 id, PropertyType type) const {
  const RuntimeProperty* const property = find(id);
  return property && property->type == type ? property->value : 0;
}

}  // namespace GXV
