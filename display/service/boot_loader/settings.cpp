#include <algorithm>
#include <string_view>

#include "display/library/log.h"
#include "display/service/boot_loader/boot_display.h"

namespace {
std::string_view to_string_view(const std::array<char, 64>& field) {
  return {field.begin(), std::ranges::find(field, '\0')};
}
}  // namespace

GXVStatus BootDisplay::pyx_parameter_set(const BootParameter& parameter) {
  if (parameter.count > parameter.values.size()) return GXV_INVALID;
  return framebuffer_.set_parameter(parameter.id, std::span(parameter.values).first(parameter.count));
}

GXVStatus BootDisplay::pyx_matrix_set(const BootColourMatrix& matrix) {
  return framebuffer_.pipe().colour().set_coefficients(matrix.location, &matrix.coefficients);
}

GXVStatus BootDisplay::pyx_property_set(const BootProperty& property) {
  return framebuffer_.applyProperty(property.id, property.value);
}
GXVStatus BootDisplay::pyx_property_get(const BootPropertyId& id, BootProperty& answer) {
  answer.id = id.id;
  return framebuffer_.getProp(id.id, &answer.value);
}

GXVStatus BootDisplay::pyx_named_property_set(const BootNamedProperty& property) {
  u32 id;
  const GXVStatus status = framebuffer_.getPropRTPForName(to_string_view(property.name), &id);
  return status == GXV_OK ? framebuffer_.applyProperty(id, property.value) : status;
}
GXVStatus BootDisplay::pyx_named_property_get(const BootPropertyName& name, BootNamedProperty& answer) {
  answer.name = name.name;
  u32 id;
  const GXVStatus status = framebuffer_.getPropRTPForName(to_string_view(name.name), &id);
  return status == GXV_OK ? framebuffer_.getProp(id, &answer.value) : status;
}

// Checks the request but always fails, because the panel's controller in this display does not support access to its
// registers.
GXVStatus BootDisplay::pyx_bcon_regs_rw(const BootPanelRegister& wanted, BootPanelRegisterAnswer&) {
  constexpr u32 kOperations = 4;
  if (wanted.operation >= kOperations)
    log_error("%s: diags command invalid\n", __func__);
  else
    log_error("GXV: M3DiagsHandler not found\n");
  return GXV_ERROR;
}
