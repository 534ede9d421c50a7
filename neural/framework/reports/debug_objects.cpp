// Queries about the framework's objects and their descriptions.
#include <algorithm>
#include <cstring>

#include "neural/framework/platform/platform_environment.h"
#include "neural/framework/reports/debug_agent.h"

using namespace neural_debug;

namespace {
Object describe_object(const CObject& object) {
  Object description{reinterpret_cast<u64>(&object),
                     {},
                     static_cast<u32>(object.debug_level()),
                     static_cast<u32>(object.ChildTot())};
  copy_name(description.name, object.name());
  return description;
}
}  // namespace

CObject* CDebugAgent::find_object(const Header& header, u64 handle, bool has_root) const {
  if (has_root && !handle) return CRoot::Instance();
  auto* const object = static_cast<CObject*>(pointer(handle));
  if (CObject::IsObject(object)) return object;
  log_request(header, "%s: CMD = %x - Wrong component handle : %p\n", name(), header.command,
              static_cast<void*>(object));
  return nullptr;
}

bool CDebugAgent::check_name(const Header& header, const char (&text)[kNameSize]) const {
  if (std::memchr(text, 0, sizeof text)) return true;
  log_request(header, "%s: CMD = %x - String name too long [> %d]\n", name(), header.command,
              static_cast<int>(kNameSize) - 1);
  return false;
}
void CDebugAgent::log_unknown_name(const Header& header, const char* unknown) const {
  log_request(header, "%s: CMD = %x - No object with such name : %s\n", name(), header.command, unknown);
}

Status CDebugAgent::get_root(ObjectRecord& record) {
  record.object = describe_object(*CRoot::Instance());
  log_request(record.header, "%s: ROOT GET - Root handle : %p\n", name(), pointer(record.object.handle));
  return kSuccess;
}
Status CDebugAgent::get_environment(ObjectRecord& record) {
  record.object = describe_object(*CPlatformEnvironment::instance);
  log_request(record.header, "%s: ENV GET - Environment handle : %p\n", name(),
              pointer(record.object.handle));
  return kSuccess;
}

Status CDebugAgent::find_by_name(NamedObject& record) {
  if (!check_name(record.header, record.name)) return kNotFound;
  const CObject* const object = CObject::GetByName(record.name);
  if (!object) {
    log_unknown_name(record.header, record.name);
    return kNotFound;
  }
  const Object found = describe_object(*object);
  record.handle = found.handle;
  record.level = found.level;
  record.children = found.children;
  log_request(record.header, "%s: OBJECT BY NAME - handle : %p, name %s\n", name(), pointer(record.handle),
              object->name());
  return kSuccess;
}

Status CDebugAgent::count_children(ChildCount& record) {
  const CObject* const object = find_object(record.header, record.handle);
  if (!object) return kNotFound;
  record.count = static_cast<u32>(object->ChildTot());
  log_request(record.header, "%s: CHILDREN TOT - handle : %p [%s], children %d\n", name(),
              pointer(record.handle), object->name(), static_cast<int>(record.count));
  return kSuccess;
}

Status CDebugAgent::get_child_object(ChildRecord& record) {
  const CObject* const object = find_object(record.header, record.handle);
  if (!object) return kNotFound;
  const int index = static_cast<int>(record.index), count = object->ChildTot();
  const CObject* const child = object->Child(index);
  record.child = child ? describe_object(*child) : Object{};
  if (child)
    log_request(record.header, "%s: CHILD BY INDEX - handle : %p [%s], child[%03d] %p [%s]\n", name(),
                pointer(record.handle), object->name(), index, static_cast<const void*>(child),
                child->name());
  else
    log_request(record.header, "%s:  CMD = %x - handle : %p [%s] - Wrong child index: %d > %d\n", name(),
                record.header.command, pointer(record.handle), object->name(), index, count);
  return kSuccess;
}

Status CDebugAgent::get_log_level(LogLevelRecord& record) {
  const CObject* const object = find_object(record.header, record.handle);
  if (!object) return kNotFound;
  record.level = static_cast<u32>(object->debug_level());
  log_request(record.header, "%s: GET DEBUG LEVEL - object: %p - level = %d\n", name(),
              pointer(record.handle), object->debug_level());
  return kSuccess;
}

Status CDebugAgent::set_log_level(LogLevelRecord& record) {
  CObject* const object = find_object(record.header, record.handle);
  if (!object) return kNotFound;
  const int level = static_cast<int>(std::min(record.level, kMaxLevel)),
            before = object->DebugLevelSet(level);
  record.level = static_cast<u32>(before);
  log_request(record.header, "%s: SET DEBUG LEVEL - object: %p - level = %d [before = %d]\n", name(),
              pointer(record.handle), level, before);
  return kSuccess;
}

Status CDebugAgent::set_log_levels(LogLevelRecord& record) {
  CObject* const object = find_object(record.header, record.handle, true);
  if (!object) return kNotFound;
  const int level = static_cast<int>(std::min(record.level, kMaxLevel));
  record.level = static_cast<u32>(object->DbgRecursiveSet(level));
  log_request(record.header, "%s: SET RECURSIVE DEBUG LEVEL - root: %p - level = %d\n", name(),
              static_cast<void*>(object), level);
  return kSuccess;
}

Status CDebugAgent::call_debug_function(DebugFunctionCall& record) {
  CObject* const object = find_object(record.header, record.handle);
  if (!object) return kNotFound;
  const u64(&with)[4] = record.arguments;
  const u64 result = object->SpecialFn(with[0], with[1], with[2], with[3]);
  log_request(record.header, "%s: SPECIAL FN - object: %p - return = %llX \n", name(), pointer(record.handle),
              0ull + result);
  return kSuccess;
}
