// The fronts of the two versions of ULL, between which a handle chooses.
#pragma once

#include "ull/call.h"

struct qz_lx_ull_v1_instance;
struct qz_lx_ull_v2_instance;

// An init stores its instance through `out` only on success. An uninit frees it in any case.
qz_lx_err qz_lx_ull_v1_init(qz_lx_ull_v1_instance*& out, qz_lx_context* ctx, int width, int height,
                            const qz_lx_binary_data* tuning, int target);
qz_lx_err qz_lx_ull_v1_uninit(qz_lx_ull_v1_instance* instance);
qz_lx_err qz_lx_ull_v1_compose(qz_lx_ull_v1_instance& instance, const ull_call& call,
                               const qz_lx_runtime_params* params);

qz_lx_err qz_lx_ull_v2_init(qz_lx_ull_v2_instance*& out, qz_lx_context* ctx, int width, int height,
                            const qz_lx_binary_data* tuning, int target);
qz_lx_err qz_lx_ull_v2_uninit(qz_lx_ull_v2_instance* instance);
qz_lx_err qz_lx_ull_v2_compose(qz_lx_ull_v2_instance& instance, ull_call call,
                               const qz_lx_runtime_params* params);
