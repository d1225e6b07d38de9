// A strict stand-in for a host's image processing unit. It fails the test at a call out of order,
// an access outside a mapping, a wrong size, or anything that is left at its end.
//
// Its addresses are not pointers and are never given twice. Its firmware works only when it is
// waited for, and knows nothing but its two blocks of arguments.
#pragma once

#include <map>
#include <optional>

#include "host.h"

class fake_unit {
 public:
  explicit fake_unit(uint32_t model = 7731, uint32_t stepping = 0);
  ~fake_unit();
  fake_unit(const fake_unit&) = delete;

  // One call, counted from the first of all, answers with `code`. Where the API takes that code for
  // a success, the work is done. A code of 0 stalls: a wait returns, but nothing has run.
  struct fault {
    size_t call;
    int code;
  };

  bool is_idle() const { return programs.empty(); }
  size_t mapping_count() const { return mappings.size(); }

  // The bytes behind an address. Throws unless one mapping holds them all.
  void* resolve(uint32_t address, size_t size) const;

  qz_lx_acc_api api;
  const qz_lx_mem_callbacks memory;
  std::optional<fault> planned;
  bool has_failed = false;  // the fault has come, and was one
  lines calls;              // "load_firmware" and so on
  lines opened;             // the names of firmware

 private:
  struct range {
    uint32_t address;
    size_t size;
  };
  struct program {
    std::string name;
    bool is_extension;
    range arguments[2] = {};
    bool is_enabled = false;
    bool is_running = false;
  };
  struct mapping {
    uint8_t* bytes;
    size_t size;
  };

  // The code of this call. `lenient`: only a negative one is a failure.
  int answer(const char* call, bool lenient);
  program& loaded(uint32_t handle, std::optional<bool> as_extension = {});

  void* open_firmware(const char* name, uint32_t* size);
  int load(void* image, uint32_t size, uint32_t* handle, bool is_extension);
  int unload_firmware(uint32_t handle);
  int map(void* bytes, size_t size, uint32_t* address);
  int unmap(uint32_t address, size_t size);
  int set_mapped_arg(uint32_t handle, uint32_t number, range block);
  int start_firmware(uint32_t handle);
  int set_firmware_enabled(uint32_t handle, int enabled);
  int wait(uint32_t handle, bool is_extension);
  void* alloc(size_t size);
  void free(void* block, size_t size);

  static inline thread_local fake_unit* only;  // open_firmware is not told whose call it is
  std::map<std::string, uint32_t> images;      // with their sizes
  std::map<uint32_t, program> programs;
  std::map<uint32_t, mapping> mappings;
  std::map<void*, size_t> blocks;
  uint32_t next_handle = 1;
  uint32_t next_address = 0x10000;
};

// The work of the firmware of that name. Null for tables that it was not given.
struct fake_arguments {
  void* params;
  size_t params_size;
  void* tables;
  size_t tables_size;
};
void run_fake_firmware(const fake_unit& unit, const std::string& name, fake_arguments arguments);
