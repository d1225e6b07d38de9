// The steps that the arguments of every family go through.
#include "isp/fw_args.h"

void qz_lx_fw_args::complain(const char* function, const char* text) const {
  if (text) LX_LOG(ERROR, texts.module.as(function), "%s", text);
}

bool qz_lx_fw_args::allocate(const qz_lx_context& ctx) {
  if (params.allocate(ctx, params_size) &&
      (memory_size == 0 || memory.allocate(ctx, memory_size))) {
    return true;
  }
  complain(texts.allocate, texts.no_memory);
  return false;
}

int qz_lx_fw_args::hand_over(const qz_lx_acc_api& acc, uint32_t handle) {
  const int status = map_and_name(acc, handle);
  if (status != 0) release();
  return status;
}

int qz_lx_fw_args::map_and_name(const qz_lx_acc_api& acc, uint32_t handle) {
  const auto fails = [&](int status, const char* text) {
    if (status != 0) complain(texts.hand_over, text);
    return status;
  };
  const auto map = [&](unit_buffer& block) {
    return block.mapping.map(acc, block.data(), block.size());
  };
  const auto name = [&](uint32_t number, const unit_buffer& block) {
    return acc.set_mapped_arg(acc.isp, handle, number, block.mapping.address(), block.size());
  };

  if (const int status = fails(map(params), texts.not_mapped)) return status;
  header().address = params.mapping.address();
  if (header().address == 0) return fails(-1, texts.no_address);
  if (const int status = fails(name(1, params), texts.params_refused)) return status;
  if (!memory.data()) return 0;
  if (map(memory) != 0 || memory.mapping.address() == 0) return -1;
  return fails(name(2, memory), texts.tables_refused);
}

int qz_lx_fw_args::release() {
  int status = params.mapping.unmap();
  status |= memory.mapping.unmap();
  if (status != 0) complain(texts.release, texts.not_unmapped);
  return status;
}
