// The names of the firmware, and the steps of a run.
#include "isp/fw_runner.h"

#include <algorithm>

#include "base/status.h"

namespace {

constexpr const char* names[qz_lx_fw_count][2] = {
    {"multires_v2_rhm21_7731", "multires_v2_rhm21_7730a2"},
    {"warping_v2_rhm21_7731", "warping_v2_rhm21_7730a2"},
    {"deghosting_v2_rhm21_7731", "deghosting_v2_rhm21_7730a2"},
    {"lumaproc_rhm21_7731", "lumaproc_rhm21_7730a2"},
    {"chromaproc_rhm21_7731", "chromaproc_rhm21_7730a2"},
    {"mfnr_rhm21_7731", "mfnr_rhm21_7730a2"},
    {"warping_v2_em_rhm21_7731", "warping_v2_em_rhm21_7730a2"},
    {"mfnr_em_rhm21_7731", "mfnr_em_rhm21_7730a2"},
    {"sce_em_rhm21_7731", "sce_em_rhm21_7730a2"},
};

// The steps of one of the runner's calls, which are timed and numbered as they follow each other.
class firmware_run {
 public:
  firmware_run(const char* function, const qz_lx_acc_api& acc, qz_lx_fw_args& args, qz_lx_fw_id id,
               qz_lx_fw_slot& slot)
      : source(QZ_LX_FW_INIT.as(function)), acc(acc), args(args), id(id), slot(slot) {}

  int start() {
    LX_CHECK(id < qz_lx_fw_count, -1, source,
             "Execution of an unknown firmware (num = %d) requested", id);
    LX_CHECK(slot.open(acc, id), -1, source, "Failed to open firmware %s", name());
    lap("open_firmware    ");
    const int status = load_and_start();
    return status < 0 ? end(status) : status;
  }

  int wait() {
    const int status = acc.wait_for_firmware(acc.isp, slot.handle());
    if (status < 0) LX_LOG(ERROR, source, "Failed while waiting on firmware %d execution.", id);
    lap("wait_for_firmware    ");
    return end(std::min(status, 0));
  }

 private:
  int load_and_start() {
    int status = slot.load();
    LX_CHECK(status >= 0, status, source, "Failed to load firmware %s", name());
    lap("load_firmware    ");
    status = id < qz_lx_fw_warping_em ? args.hand_over(acc, slot.handle()) : 0;
    LX_CHECK(status == 0, std::min(status, -1), source,
             "Failed to set mapped firmware arguments for %s", name());
    lap("set_mapped_args    ");
    status = acc.start_firmware(acc.isp, slot.handle());
    LX_CHECK(status >= 0, status, source, "Failed to start firmware %d execution", id);
    lap("start_firmware    ");
    return 0;
  }

  // Gives back what was loaded and mapped. Returns the status, or -1 if that fails.
  int end(int status) {
    const bool released = id >= qz_lx_fw_warping_em || args.release() == 0;
    if (!released) LX_LOG(ERROR, source, "Failed to release args %d", id);
    lap("release_mapped_args    ");
    LX_CHECK(slot.unload() >= 0, -1, source, "Failed to unload firmware %d", id);
    lap("unload_firmware    ");
    return released ? status : -1;
  }

  const char* name() const {
    const char* const known = qz_lx_fw_name(&acc, id);
    return known ? known : "(no name)";
  }

  void lap(const char* step) { watch.lap(step, steps++); }

  const log_source source;
  const qz_lx_acc_api& acc;
  qz_lx_fw_args& args;
  const qz_lx_fw_id id;
  qz_lx_fw_slot& slot;
  stopwatch watch;
  int steps = 0;
};

}  // namespace

const char* qz_lx_fw_name(const qz_lx_acc_api* acc, qz_lx_fw_id id) {
  if (!acc || id >= qz_lx_fw_count) return nullptr;
  if (acc->fw_version_major != 2 || acc->fw_version_minor != 1) return nullptr;
  const bool is_7731 = acc->isp_model == 7731 || (acc->isp_model == 77 && acc->isp_stepping == 0);
  return names[id][is_7731 ? 0 : 1];
}

bool qz_lx_fw_slot::open(const qz_lx_acc_api& acc, qz_lx_fw_id id) {
  host = &acc;
  if (!image) image = acc.open_firmware(qz_lx_fw_name(&acc, id), &size);
  return image;
}

int qz_lx_fw_slot::load() {
  uint32_t handle = 0;
  const int status = host->load_firmware(host->isp, image, size, &handle);
  loaded = status >= 0 ? handle : 0;
  return status;
}

int qz_lx_fw_slot::load_extension() {
  constexpr int kind = 3;
  uint32_t handle = 0;
  const int status = host->load_extension(host->isp, image, size, &handle, kind);
  loaded = status == 0 ? handle : 0;
  return status;
}

int qz_lx_fw_slot::unload() {
  const uint32_t handle = std::exchange(loaded, 0);
  return handle == 0 ? 0 : host->unload_firmware(host->isp, handle);
}

int qz_lx_run_isp_firmware(const qz_lx_acc_api& acc, qz_lx_fw_args& args, qz_lx_fw_id id,
                           qz_lx_fw_slot& slot) {
  firmware_run run(__func__, acc, args, id, slot);
  const int status = run.start();
  return status < 0 ? status : run.wait();
}

int qz_lx_start_isp_firmware(const qz_lx_acc_api& acc, qz_lx_fw_args& args, qz_lx_fw_id id,
                             qz_lx_fw_slot& slot) {
  const int status = firmware_run(__func__, acc, args, id, slot).start();
  if (status < 0) slot.forget_image();
  return status;
}

int qz_lx_wait_for_isp_firmware(const qz_lx_acc_api& acc, qz_lx_fw_args& args, qz_lx_fw_id id,
                                qz_lx_fw_slot& slot) {
  return firmware_run(__func__, acc, args, id, slot).wait();
}

int qz_lx_run_isp_firmware_em(const qz_lx_acc_api* acc, const qz_lx_fw_slot& slot) {
  LX_CHECK(acc, -1, QZ_LX_FW_INIT, "ACC API isn't set.");
  const uint32_t handle = slot.handle();
  const auto set_enabled = [&](int on) {
    return acc->set_firmware_enabled(acc->isp, handle, on) >= 0;
  };
  LX_CHECK(set_enabled(0), -1, QZ_LX_FW_INIT, "Failed to disable fw handle(%d).", handle);
  LX_CHECK(set_enabled(1), -1, QZ_LX_FW_INIT, "Failed to enable fw handle(%d).", handle);
  const bool finished = acc->wait_extension(acc->isp, handle) >= 0;
  if (!finished) LX_LOG(ERROR, QZ_LX_FW_INIT, "Failed while waiting on fw handle(%d)", handle);
  LX_CHECK(set_enabled(0), -1, QZ_LX_FW_INIT, "Failed to disable fw handle(%d).", handle);
  return finished ? 0 : -1;
}
