// The acceleration API of the stand-in, and its rules of order.
#include "fake_unit.h"

#include <cstring>

#include "base/owned.h"
#include "failing_allocation.h"

namespace {

// The cast is unchecked, so `isp` must be the pointer that the constructor stores in `api.isp`.
fake_unit& unit_of(void* isp) { return *static_cast<fake_unit*>(isp); }

}  // namespace

// The API is a table of plain C function pointers, so each entry is a lambda without captures that
// finds its unit through the `isp` argument and forwards to a private method. Since `api.isp` and
// `only` hold the address of this object, a unit must stay where it was constructed.
fake_unit::fake_unit(uint32_t model, uint32_t stepping)
    : api{.isp = this,
          .open_firmware = [](auto... given) { return only->open_firmware(given...); },
          .load_firmware = [](void* isp,
                              auto... given) { return unit_of(isp).load(given..., false); },
          .unload_firmware = [](void* isp,
                                uint32_t it) { return unit_of(isp).unload_firmware(it); },
          .map = [](void* isp, auto... given) { return unit_of(isp).map(given...); },
          .unmap = [](void* isp, auto... given) { return unit_of(isp).unmap(given...); },
          .reserved1 = nullptr,
          .set_mapped_arg =
              [](void* isp, uint32_t handle, uint32_t number, uint32_t address, size_t size) {
                return unit_of(isp).set_mapped_arg(handle, number, {address, size});
              },
          .start_firmware = [](void* isp, uint32_t it) { return unit_of(isp).start_firmware(it); },
          .wait_for_firmware = [](void* isp, uint32_t it) { return unit_of(isp).wait(it, false); },
          .reserved2 = nullptr,
          .isp_model = model,
          .isp_stepping = stepping,
          .fw_version_major = 2,
          .fw_version_minor = 1,
          .set_firmware_enabled =
              [](void* isp, auto... given) { return unit_of(isp).set_firmware_enabled(given...); },
          .wait_extension = [](void* isp, uint32_t it) { return unit_of(isp).wait(it, true); },
          .load_extension =
              [](void* isp, void* image, uint32_t size, uint32_t* handle, int kind) {
                EXPECT_EQ(kind, 3);
                return unit_of(isp).load(image, size, handle, true);
              }},
      memory{[](void* isp, size_t size) { return unit_of(isp).alloc(size); },
             [](void* isp, void* block, size_t size, qz_lx_acc_api*) {
               unit_of(isp).free(block, size);
             }} {
  // The unit constructed last on a thread receives that thread's calls to `open_firmware`.
  only = this;
}

// Entries leave these maps only through `unload_firmware`, `unmap` and `free`, so whatever remains
// was never given back. The checks are expectations, so all three are reported.
fake_unit::~fake_unit() {
  EXPECT_EQ(programs.size(), 0u) << "still loaded";
  EXPECT_EQ(mappings.size(), 0u) << "still mapped";
  EXPECT_EQ(blocks.size(), 0u) << "still allocated";
}

// The number of a call is the length of `calls` before it is added, so the first is 0, and a test
// that empties `calls` starts the count again. A code of 3 sets `has_failed` for a strict call but
// not for a lenient one, and once set the flag stays.
int fake_unit::answer(const char* call, bool lenient) {
  const int code = planned && planned->call == calls.size() ? planned->code : 0;
  calls.push_back(call);
  has_failed |= lenient ? code < 0 : code != 0;
  return code;
}

// Firmware ----------------------------------------------------------------------------------------

void* fake_unit::open_firmware(const char* name, uint32_t* size) {
  // `answer` stands first so that a call with a null name is still recorded and counted.
  if (answer("open_firmware", false) != 0 || !name) return nullptr;
  opened.push_back(name);
  // `emplace` keeps an existing entry, so a name opened twice gives the same image and size. The
  // first name gets 1000 bytes, the second 1001.
  auto& image = *images.emplace(name, uint32_t(1000 + images.size())).first;
  *size = image.second;
  // The image is the map's own node, which `load` casts back to read name and size. Nodes of a
  // `std::map` do not move when others are added, so the pointer lasts as long as the unit.
  return &image;
}

int fake_unit::load(void* image, uint32_t size, uint32_t* handle, bool is_extension) {
  const auto& [name, true_size] = *static_cast<decltype(images)::value_type*>(image);
  EXPECT_EQ(size, true_size);
  const int code = answer(is_extension ? "load_extension" : "load_firmware", !is_extension);
  *handle = next_handle++;  // which after a failure is a dead one
  // This must agree with the leniency passed to `answer`: a code of 3 loads a firmware but not an
  // extension.
  if (is_extension ? code == 0 : code >= 0) programs[*handle] = {name, is_extension};
  return code;
}

// Throws for a handle that is not loaded, which includes one from a failed load. Without
// `as_extension` the kind is compared with itself, so either passes.
fake_unit::program& fake_unit::loaded(uint32_t handle, std::optional<bool> as_extension) {
  program& found = programs.at(handle);
  EXPECT_EQ(found.is_extension, as_extension.value_or(found.is_extension));
  return found;
}

// Like unmap, it lets go even where it reports a failure.
int fake_unit::unload_firmware(uint32_t handle) {
  // A copy, because the entry is erased before its kind is needed for the answer.
  const program ending = loaded(handle);
  // An extension has to be disabled before it is unloaded, except in a test that plans a fault,
  // where disabling may itself have failed.
  EXPECT_FALSE(ending.is_running || (ending.is_enabled && !planned));
  // Both blocks must be unmapped before the unload. An argument that was never set has address 0,
  // which no mapping has, as addresses start at 0x10000.
  for (const range& block : ending.arguments) EXPECT_FALSE(mappings.contains(block.address));
  programs.erase(handle);
  return answer("unload_firmware", !ending.is_extension);
}

int fake_unit::set_mapped_arg(uint32_t handle, uint32_t number, range block) {
  EXPECT_FALSE(loaded(handle).is_running);
  // The block must be a whole mapping: `at` throws unless the address is the start of one, and the
  // size has to match exactly.
  EXPECT_EQ(mappings.at(block.address).size, block.size);
  const int code = answer("set_mapped_arg", false);
  if (code == 0) loaded(handle).arguments[number == 1 ? 0 : 1] = block;
  EXPECT_TRUE(number == 1 || number == 2);
  return code;
}

int fake_unit::start_firmware(uint32_t handle) {
  // One program runs at a time, and an enabled extension counts as running until it has been
  // waited for.
  for (const auto& [other, it] : programs) EXPECT_FALSE(it.is_running) << it.name;
  const int code = answer("start_firmware", true);
  loaded(handle, false).is_running = code >= 0;
  return code;
}

int fake_unit::set_firmware_enabled(uint32_t handle, int enabled) {
  program& extension = loaded(handle, true);
  // A wait clears `is_running` but not `is_enabled`, so the accepted order is enable, wait,
  // disable, and only then enable again.
  EXPECT_FALSE(extension.is_running || (enabled && extension.is_enabled));
  const int code = answer(enabled ? "enable" : "disable", true);
  if (code >= 0) extension.is_running = extension.is_enabled = enabled;
  return code;
}

int fake_unit::wait(uint32_t handle, bool is_extension) {
  program& running = loaded(handle, is_extension);
  EXPECT_TRUE(running.is_running);
  // The program stops running on every way out, a failed or stalled wait included, so that it can
  // be unloaded afterwards.
  const scope_guard ends([&] { running.is_running = false; });
  // This has to come before `answer`, which adds the call and so moves the count on. `answer`
  // takes a 0 for success, hence `has_failed` is set here.
  const bool stalls = planned && planned->call == calls.size() && planned->code == 0;
  has_failed |= stalls;
  const int code = answer(is_extension ? "wait_extension" : "wait_for_firmware", true);
  if (stalls || code < 0) return code;

  const auto [params, tables] = running.arguments;
  uint32_t* const words = static_cast<uint32_t*>(resolve(params.address, params.size));
  // The third word of the parameter block must hold the block's own address. The second must still
  // be 0; it is set to 1 below once the work is done, so a block cannot be run twice unchanged.
  EXPECT_TRUE(words[0] == 0 && words[1] == 0 && words[2] == params.address);
  failing_allocation::excuse([&] {
    run_fake_firmware(*this, running.name,
                      {words, params.size,
                       tables.size ? resolve(tables.address, tables.size) : nullptr, tables.size});
  });
  words[1] = 1;
  return code;
}

// Memory ------------------------------------------------------------------------------------------

int fake_unit::map(void* bytes, size_t size, uint32_t* address) {
  if (blocks.contains(bytes)) {
    EXPECT_LE(size, blocks[bytes]);
  }
  *address = std::exchange(next_address, next_address + (size / 4096 + 2) * 4096);
  // The address above is used up even if the call fails. Its step leaves more than a page unmapped
  // behind each block: 5000 bytes take 3 pages, or 12288 bytes, so an overrun meets no neighbour.
  const int code = answer("map", false);
  if (code == 0) mappings[*address] = {static_cast<uint8_t*>(bytes), size};
  return code;
}

int fake_unit::unmap(uint32_t address, size_t size) {
  EXPECT_EQ(mappings.at(address).size, size);
  mappings.erase(address);
  return answer("unmap", false);
}

void* fake_unit::resolve(uint32_t address, size_t size) const {
  for (const auto& [start, mapped] : mappings) {
    if (address >= start && address + size <= start + mapped.size) {
      return mapped.bytes + (address - start);
    }
  }
  throw std::out_of_range("no mapping holds " + std::to_string(size) + " bytes at " +
                          std::to_string(address));
}

void* fake_unit::alloc(size_t size) {
  if (failing_allocation::strikes()) return nullptr;
  // The fill makes a word that was never written read as 0xa5a5a5a5 rather than as a lucky 0.
  void* const block = std::memset(std::malloc(size), 0xa5, size);
  blocks[block] = size;
  return block;
}

void fake_unit::free(void* block, size_t size) {
  EXPECT_EQ(blocks.at(block), size);
  for (const auto& [address, mapped] : mappings) EXPECT_NE(mapped.bytes, block) << "still mapped";
  blocks.erase(block);
  std::free(block);
}
