#include "ODBC/Driver/HandleMap.h"

#include <array>
#include <cstdint>
#include <list>
#include <map>
#include <mutex>

#include "Support/Tools/NeverDestroyed.h"

namespace Kovra::ODBC::HandleMap {

namespace {

// Gives out 1, 2, 3 and so on, and starts again when every value has come back.
class HandleGenerator {
 public:
  std::uint32_t GetNextHandle() {
    const std::lock_guard lock(m_lock);
    std::uint32_t value = m_highest + 1;
    if (!m_free.empty()) {
      value = m_free.front();
      m_free.pop_front();
    } else if (value == 0) {
      kErrors.tooManyHandles.Throw();
    } else {
      m_highest = value;
    }
    ++m_usedCount;
    return value;
  }

  void ReturnHandle(std::uint32_t value) {
    const std::lock_guard lock(m_lock);
    if (--m_usedCount == 0) {
      m_free.clear();
      m_highest = 0;
    } else {
      m_free.push_back(value);
    }
  }

 private:
  std::mutex m_lock;
  std::list<std::uint32_t> m_free;
  std::uint32_t m_highest = 0;
  std::uint32_t m_usedCount = 0;
};

// Every call looks up its handle, so threads that work on different handles must not wait for each other:
// with one lock for all, a small call took four times as long in eight threads.
struct alignas(64) Shard {
  std::mutex lock;
  std::map<std::uintptr_t, std::weak_ptr<HandleObject>> objects;
};

NeverDestroyed<HandleGenerator> s_generator;
NeverDestroyed<std::array<Shard, 64>> s_shards;

// The object that a thread has worked with last. Applications mostly make many calls on one handle, and this
// way it is found without a lock and a search.
struct Recent {
  ~Recent();

  SQLSMALLINT type = 0;
  SQLHANDLE handle = nullptr;
  std::weak_ptr<HandleObject> object;
};
// A pointer is cheaper to look at than the object, which a thread makes and destroys.
constinit thread_local Recent* t_recent = nullptr;
constinit thread_local bool t_isThreadEnding = false;  // the application may still call then
Recent::~Recent() {
  t_recent = nullptr;
  t_isThreadEnding = true;
}

void SetRecent(SQLSMALLINT type, SQLHANDLE handle, const std::weak_ptr<HandleObject>& object) {
  if (t_isThreadEnding) return;
  thread_local Recent recent;
  recent.type = type;
  recent.handle = handle;
  recent.object = object;
  t_recent = &recent;
}

std::uintptr_t GetValue(SQLHANDLE handle) { return reinterpret_cast<std::uintptr_t>(handle); }
Shard& GetShard(SQLHANDLE handle) { return (*s_shards)[GetValue(handle) % s_shards->size()]; }

}  // namespace

SQLHANDLE TakeHandle() { return reinterpret_cast<SQLHANDLE>(std::uintptr_t{s_generator->GetNextHandle()}); }

void ReturnHandle(SQLHANDLE handle) {
  Unregister(handle);
  s_generator->ReturnHandle(static_cast<std::uint32_t>(GetValue(handle)));
}

void Register(const std::shared_ptr<HandleObject>& object) {
  Shard& shard = GetShard(object->GetHandle());
  const std::lock_guard lock(shard.lock);
  shard.objects[GetValue(object->GetHandle())] = object;
  object->SetRegistered(true);
}

void Unregister(SQLHANDLE handle) {
  std::shared_ptr<HandleObject> object;  // should it die here, then not under the lock
  Shard& shard = GetShard(handle);
  const std::lock_guard lock(shard.lock);
  const auto entry = shard.objects.find(GetValue(handle));
  if (entry == shard.objects.end()) return;
  object = entry->second.lock();
  if (object) object->SetRegistered(false);
  shard.objects.erase(entry);
}

// Apart from Lookup, which is shorter for it.
[[gnu::noinline]] static std::shared_ptr<HandleObject> Search(SQLSMALLINT type, SQLHANDLE handle) {
  std::shared_ptr<HandleObject> object;
  {
    Shard& shard = GetShard(handle);
    const std::lock_guard lock(shard.lock);
    const auto entry = shard.objects.find(GetValue(handle));
    if (entry == shard.objects.end()) return nullptr;
    object = entry->second.lock();
    if (!object || object->GetHandleType() != type) return nullptr;
    SetRecent(type, handle, entry->second);
  }
  return object;
}

std::shared_ptr<HandleObject> Lookup(SQLSMALLINT type, SQLHANDLE handle) {
  const Recent* const recent = t_recent;
  if (recent && recent->handle == handle && recent->type == type) [[likely]] {
    std::shared_ptr<HandleObject> object = recent->object.lock();
    if (object && object->IsRegistered()) [[likely]]
      return object;
  }
  return Search(type, handle);  // another one may have the number now
}

}  // namespace Kovra::ODBC::HandleMap
