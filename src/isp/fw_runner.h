// Runs the host's firmware on the image processing unit. Results are 0, or negative after an error
// line; whatever fails, what a run has loaded and mapped is given back when it is over.
#pragma once

#include "isp/fw_args.h"

enum qz_lx_fw_id : uint32_t {
  qz_lx_fw_multires,
  qz_lx_fw_warping,
  qz_lx_fw_deghosting,
  qz_lx_fw_lumaproc,
  qz_lx_fw_chromaproc,
  qz_lx_fw_mfnr,
  // Extensions: loaded once, with their arguments, and run many times.
  qz_lx_fw_warping_em,
  qz_lx_fw_mfnr_em,
  qz_lx_fw_sce_em,
  qz_lx_fw_count,
};

// The name of its image for this unit. Null for an unknown id, or a firmware version other
// than 2.1.
const char* qz_lx_fw_name(const qz_lx_acc_api* acc, qz_lx_fw_id id);

// An image, which stays the host's, and the firmware that is loaded from it while this owner lives.
class qz_lx_fw_slot : immovable {
 public:
  ~qz_lx_fw_slot() { unload(); }

  // Asks the host only while there is no image.
  bool open(const qz_lx_acc_api& acc, qz_lx_fw_id id);
  void forget_image() { image = nullptr; }

  // These return the host's status. Nothing is loaded after a failure.
  int load();
  int load_extension();
  int unload();

  uint32_t handle() const { return loaded; }  // 0 while nothing is loaded

 private:
  const qz_lx_acc_api* host = nullptr;
  void* image = nullptr;
  uint32_t size = 0;
  uint32_t loaded = 0;
};

template <class Params>
struct firmware {
  qz_lx_fw_slot slot;
  fw_args<Params> args;
};

// A whole run: open, load, hand the arguments over, start, wait, release them, unload.
int qz_lx_run_isp_firmware(const qz_lx_acc_api& acc, qz_lx_fw_args& args, qz_lx_fw_id id,
                           qz_lx_fw_slot& slot);

// The same in two halves. A wait follows every start that has succeeded.
int qz_lx_start_isp_firmware(const qz_lx_acc_api& acc, qz_lx_fw_args& args, qz_lx_fw_id id,
                             qz_lx_fw_slot& slot);
int qz_lx_wait_for_isp_firmware(const qz_lx_acc_api& acc, qz_lx_fw_args& args, qz_lx_fw_id id,
                                qz_lx_fw_slot& slot);

// A run of an extension.
int qz_lx_run_isp_firmware_em(const qz_lx_acc_api* acc, const qz_lx_fw_slot& slot);
