// What every arithmetic function answers to each kind of bad argument.
#include <functional>
#include <tuple>
#include <utility>

#include "kit_test.h"

namespace {

// Pointers and steps are counted from 0, so -1 matches no parameter and leaves the call intact.
constexpr int none = -1;
// Two rows this far apart stay within the 64-byte buffers of caller.
constexpr int good_step = 16;

// What is wrong with a call. Pointers and steps are counted in the order of the parameters.
struct faults {
  int null_pointer = none;
  ruk_size roi = {2, 2};  // a vector is as long as its area
  int changed_step = none;
  int step = good_step;
  int constant = 1;
};

struct outcome {
  ruk_status status;
  bool wrote;
  int pointers, steps;  // how many the function takes
};

// Makes the arguments of any of the functions from the types of its parameters.
class caller {
 public:
  explicit caller(faults wrong) : wrong(wrong) {}

  // Serves a single call: the counters start at 0 and are not reset, so FUNCTION makes a new
  // caller each time. Afterwards they tell how many pointers and steps the function takes.
  template <class... Parameters>
  outcome call(std::function<ruk_status(Parameters...)> function) {
    // An area among the parameters marks an image function. Without one, an int after a pointer is
    // not taken for a step.
    on_images = (std::is_same_v<Parameters, ruk_size> || ...);
    const std::vector<uint8_t> before = dst;
    // The braces make the next() calls run from left to right. Each depends on the parameter
    // before it, so parentheses, which leave the order open, could mix up steps, lengths and
    // counts.
    const ruk_status status =
        std::apply(function, std::tuple<Parameters...>{next<Parameters>()...});
    return {status, dst != before, pointers, steps};
  }

 private:
  template <class Parameter>
  Parameter next() {
    // Forgets the last pointer, so that just the int directly behind a pointer sees it.
    void* const previous = std::exchange(image, nullptr);
    if constexpr (std::is_pointer_v<Parameter>) {
      // Set even when a null goes out in its place, so the int that follows is still recognised as
      // a step or a length.
      image = std::is_const_v<std::remove_pointer_t<Parameter>> ? src.data() : dst.data();
      return pointers++ == wrong.null_pointer ? nullptr : static_cast<Parameter>(image);
    } else if constexpr (std::is_same_v<Parameter, ruk_size>) {
      return wrong.roi;
    } else if constexpr (std::is_same_v<Parameter, int>) {
      if (on_images && previous) return steps++ == wrong.changed_step ? wrong.step : good_step;
      // In a vector function the int after the destination is the length: {2, 2} gives 4, {0, 2}
      // gives 0 and {-1, 2} gives -2. Other ints get the constant.
      return previous == dst.data() ? wrong.roi.width * wrong.roi.height : wrong.constant;
    } else {
      return Parameter(wrong.constant);
    }
  }

  faults wrong;
  bool on_images = false;
  int pointers = 0, steps = 0;
  void* image = nullptr;  // if the last parameter was one
  std::vector<uint8_t> src = std::vector<uint8_t>(64, 0x21);
  // Filled unlike src, so that even a plain copy of the source shows up as a write.
  std::vector<uint8_t> dst = std::vector<uint8_t>(64, 0x42);
};

// Told apart by check_step: positive refuses 0 and -16 but takes 1 and 17. positive_before_size
// does the same, but reports the step even when the area is empty. covering also refuses 1, which
// is shorter than a row, and 17, which is no multiple of the element size. covering_bytes refuses
// 1 but takes 17.
enum step_rule { any_step, positive, positive_before_size, covering, covering_bytes };

struct function {
  const char* name;
  std::function<outcome(faults)> call;
  step_rule steps = any_step;
};

#define FUNCTION(name) #name, [](faults wrong) { return caller(wrong).call(std::function(name)); }

const function functions[] = {
    {FUNCTION(ruk_abs_16s_c1), positive},
    {FUNCTION(ruk_abs_32f)},
    {FUNCTION(ruk_abs_diff_16u_c1), covering},
    {FUNCTION(ruk_abs_diff_8u_c1), covering_bytes},
    {FUNCTION(ruk_abs_diff_c_16u_c1), covering},
    {FUNCTION(ruk_add_16s_c1_sfs)},
    {FUNCTION(ruk_add_16u_c1_sfs)},
    {FUNCTION(ruk_add_32f)},
    {FUNCTION(ruk_add_c_16s_c1_sfs)},
    {FUNCTION(ruk_add_c_16u_c1_sfs)},
    {FUNCTION(ruk_add_c_16u_c3_sfs)},
    {FUNCTION(ruk_add_c_32f)},
    {FUNCTION(ruk_add_c_32f_c1)},
    {FUNCTION(ruk_add_product_32f_c1_ip), covering},
    {FUNCTION(ruk_and_c_8u_c1), positive_before_size},
    {FUNCTION(ruk_compare_c_8u_c1), positive_before_size},
    {FUNCTION(ruk_div_16u_c1_sfs)},
    {FUNCTION(ruk_div_32f)},
    {FUNCTION(ruk_div_32f_c1), positive},
    {FUNCTION(ruk_div_c_32f)},
    {FUNCTION(ruk_div_c_32f_c1), positive},
    {FUNCTION(ruk_exp_16s_c1_sfs), positive},
    {FUNCTION(ruk_ln_32f)},
    {FUNCTION(ruk_max_every_8u_c1_ip), positive},
    {FUNCTION(ruk_min_every_8u_c1_ip), positive},
    {FUNCTION(ruk_mul_16s_c1_sfs)},
    {FUNCTION(ruk_mul_16u_c1_sfs)},
    {FUNCTION(ruk_mul_32f)},
    {FUNCTION(ruk_mul_32f_c1)},
    {FUNCTION(ruk_mul_8u_c1_sfs)},
    {FUNCTION(ruk_mul_c_16s_c1_sfs)},
    {FUNCTION(ruk_mul_c_16u_c1_sfs)},
    {FUNCTION(ruk_mul_c_32f)},
    {FUNCTION(ruk_mul_c_32f_c1)},
    {FUNCTION(ruk_mul_c_32s_sfs)},
    {FUNCTION(ruk_mul_c_8u_c1_sfs)},
    {FUNCTION(ruk_sort_ascend_32f_ip)},
    {FUNCTION(ruk_sqr_16s_c1_sfs), positive},
    {FUNCTION(ruk_sqr_16u_c1_sfs), positive},
    {FUNCTION(ruk_sqr_32f)},
    {FUNCTION(ruk_sqr_32f_c1), positive},
    {FUNCTION(ruk_sqrt_16u_c1_sfs), positive},
    {FUNCTION(ruk_sqrt_32f)},
    {FUNCTION(ruk_sub_16s_c1_sfs)},
    {FUNCTION(ruk_sub_16u_c1_sfs)},
    {FUNCTION(ruk_sub_8u_c1_sfs)},
    {FUNCTION(ruk_sub_c_16s_c1_sfs)},
    {FUNCTION(ruk_sub_c_32f)},
};

void expect_refusal(const function& f, faults wrong, ruk_status status) {
  const outcome result = f.call(wrong);
  EXPECT_EQ(result.status, status);
  EXPECT_FALSE(result.wrote);
}

void check_step(const function& f, int which) {
  for (int step : {0, -good_step}) {
    if (f.steps == any_step) {
      // A single row, so that no second one has to be found 16 bytes before the buffer.
      EXPECT_EQ(f.call({.roi = {2, 1}, .changed_step = which, .step = step}).status, rukStsNoErr);
      continue;
    }
    // With a constant of 0, a bad step must still be reported ahead of a zero divisor, as for
    // ruk_div_c_32f_c1.
    expect_refusal(f, {.changed_step = which, .step = step, .constant = 0}, rukStsStepErr);
    expect_refusal(f, {.null_pointer = 0, .changed_step = which, .step = step}, rukStsNullPtrErr);
    expect_refusal(f, {.roi = {0, 2}, .changed_step = which, .step = step},
                   f.steps == positive_before_size ? rukStsStepErr : rukStsSizeErr);
  }
  const bool covers = f.steps == covering || f.steps == covering_bytes;
  EXPECT_EQ(f.call({.changed_step = which, .step = 1}).status,
            covers ? rukStsStepErr : rukStsNoErr);
  EXPECT_EQ(f.call({.changed_step = which, .step = good_step + 1}).status,
            f.steps == covering ? rukStsNotEvenStepErr : rukStsNoErr);
}

TEST(kit_arith, every_function_refuses_bad_arguments) {
  at_every_level([](ruk_cpu_column) {
    for (const function& f : functions) {
      SCOPED_TRACE(f.name);
      // Besides being the control, this call supplies the counts that bound the loops over
      // pointers and steps.
      const outcome good = f.call({});
      EXPECT_EQ(good.status, rukStsNoErr);
      // Also with the constants and scales that need no source.
      for (int constant : {0, 1, 100}) {
        for (int which = 0; which < good.pointers; which++) {
          // The area is empty as well, so this also fixes the order: a null pointer is reported
          // before a bad size.
          expect_refusal(f, {.null_pointer = which, .roi = {0, 2}, .constant = constant},
                         rukStsNullPtrErr);
        }
        for (ruk_size roi : {ruk_size{0, 2}, {2, 0}, {-1, 2}, {2, -1}}) {
          expect_refusal(f, {.roi = roi, .constant = constant}, rukStsSizeErr);
        }
      }
      for (int which = 0; which < good.steps; which++) check_step(f, which);
    }
    // With nothing else wrong, the zero divisor itself is refused. The loops above show that null
    // pointers and sizes come first.
    expect_refusal({FUNCTION(ruk_div_c_32f)}, {.constant = 0}, rukStsDivByZeroErr);
    expect_refusal({FUNCTION(ruk_div_c_32f_c1)}, {.constant = 0}, rukStsDivByZeroErr);
  });
}

}  // namespace
