// Calls as no host should make them, in buffers of exactly their stated size. Each must end with a
// status, and a refused one must leave its inputs alone. The address sanitizer watches the buffers.
//
//   hostile_calls [count [first]]
//
// Each prints a line with its number. It depends on nothing else, and so can be made again alone.
#include <unistd.h>

#include <cfloat>
#include <cmath>
#include <list>

#include "any_target.h"
#include "library_test.h"
#include "tuning_blob.h"

namespace {

using bytes = std::vector<uint8_t>;

// A call's number is also its seed, so a count of 1 and a printed number make that one call again.
int64_t call_count = 500, first_call = 0;

// Most values are sound, or no call would get past the checks.
class mischief : public dice {
 public:
  explicit mischief(int64_t seed) : dice(seed) {}

  bool one_in(int n) { return between(1, n) == 1; }
  // Values are equally likely, so naming one twice doubles its odds. All are worked out before the
  // choice, so rolls inside the braces happen even when they are not chosen.
  template <class T>
  T one_of(std::initializer_list<T> values) {
    return values.begin()[between(0, int(values.size()) - 1)];
  }

  int32_t wild() {
    return one_in(2) ? between(-2, 12) : one_of({INT32_MIN, -65536, 1 << 30, INT32_MAX});
  }
  // Now and then a little off, or anything.
  int32_t about(int32_t sound, int rarity) {
    if (!one_in(rarity)) return sound;
    // The sum is made in 64 bits and then cut to 32, as INT32_MAX + 3 would overflow an int. The
    // offset may also come out as 0.
    return one_in(2) ? int32_t(int64_t(sound) + between(-3, 3)) : wild();
  }
  template <class T>
  T* or_null(T* pointer, int rarity) {
    return one_in(rarity) ? nullptr : pointer;
  }

  // Each line is reached only if the ones above it declined, so its odds are of what is left. Tiny
  // or negative sides come up in nearly a tenth of all rolls, those of several tiles in 1 of 150.
  ruk_size sides() {
    // Masking with -2 clears the lowest bit and makes the side even: 101 becomes 100, and 1
    // becomes 0. Once in 6, -1 leaves it as rolled.
    const auto side = [&](int least, int most) {
      return between(least, most) & (one_in(6) ? -1 : -2);
    };
    if (one_in(150)) return {side(400, 1100), side(400, 600)};  // of several tiles
    if (one_in(10)) return {between(-1, 12), between(-1, 12)};
    if (one_in(9)) return {side(200, one_in(8) ? 8300 : 1500), side(1, 10)};
    if (one_in(8)) return {side(1, 10), side(200, 1500)};
    if (one_in(7)) return {side(500, 560), side(60, 100)};  // where the unit begins to align
    if (one_in(2)) return {side(8, 100), side(8, 100)};
    return {side(60, 200), side(60, 140)};
  }

  float gain() {
    if (!one_in(4)) return between(0, 640) / 16.0f;
    return one_of(
        {0.0f, -0.0f, -1.0f, 1e-42f, 1e5f, FLT_MAX, INFINITY, -INFINITY, NAN, any<float>()});
  }

  bytes noise(int count) {
    bytes made(count);
    for (uint8_t& byte : made) byte = any<uint8_t>();
    return made;
  }
};

// Frames ------------------------------------------------------------------------------------------

enum content { black, white, flat, noise, stripes, room };

// Makes frames, and holds their buffers.
class frames {
 public:
  // The rarity is rolled once for the whole set of frames, so lies gather in some bursts, while 3
  // in 5 hardly see one.
  explicit frames(mischief& roll) : roll(roll), rarity(roll.one_of({1000, 1000, 1000, 30, 6})) {}

  // One of its fields lies, once in `rarity`. The buffer is as large as `size` says.
  qz_frame make(ruk_size sides, int gap, content shown, bool is_packed = false) {
    const int lie = roll.one_in(rarity) ? roll.between(1, 6) : 0;
    // A packed row takes 2 bytes a pixel. At 64 by 48 without a gap, NV12 needs 64 * 48 * 3 / 2 =
    // 4608 bytes, and the packed format 128 * 48 = 6144.
    const int stride = (sides.width << is_packed) + gap;
    qz_frame frame = {nullptr,
                      stride * sides.height * (is_packed ? 2 : 3) / 2,
                      sides.width,
                      sides.height,
                      is_packed ? qz_frame_format_yuy2 : qz_frame_format_nv12,
                      stride,
                      0};
    if (lie == 1) {
      frame.size = roll.one_of({-1, 0, frame.size - 1, frame.size * 2 / 3, frame.size + 99});
    }
    // A negative size gets an empty buffer. Painting comes before the width, height and stride are
    // spoilt, so the content keeps the sound layout.
    bytes& buffer = buffers.emplace_back(std::max(frame.size, 0));
    paint(buffer, frame, shown);
    frame.data = lie == 2 ? nullptr : buffer.data();
    if (lie == 3) frame.format = roll.wild();
    if (lie == 4) frame.width = roll.about(frame.width, 1);
    if (lie == 5) frame.height = roll.about(frame.height, 1);
    if (lie == 6) frame.stride = roll.about(frame.stride, 1);
    return frame;
  }

  std::list<bytes> buffers;

 private:
  void paint(bytes& buffer, const qz_frame& frame, content shown) {
    static const example::picture drawn = scene::draw({320, 240});
    const int level = roll.between(0, 255), shake = roll.one_of({0, 2, 2, 9});
    const int left = roll.between(0, shake), top = roll.between(0, shake);
    const int stride = std::max(frame.stride, 1);
    for (int i = 0; i < std::ssize(buffer); i++) {
      const int x = i % stride + left, y = i / stride + top;
      // Stripes are 1, 2, 4 or 8 pixels wide: at level 6 the shift is 2, so x from 0 to 3 gives 0
      // and from 4 to 7 gives -1, stored as 255.
      buffer[i] = shown == black     ? 0
                  : shown == white   ? 255
                  : shown == flat    ? level
                  : shown == noise   ? roll.any<uint8_t>()
                  : shown == stripes ? -(x >> level % 4 & 1)
                                     : drawn.luma((y + 60) % 240)[(x + 60) % 320];
    }
  }

  mischief& roll;
  const int rarity;
};

// As a rule the inputs are alike. In a mixed burst they differ in content, size and stride.
struct burst {
  burst(mischief& roll, target where, ruk_size sides, int count)
      : given(roll), written(roll), inputs(std::max(count, 0)), input_pvs(inputs.size()) {
    const bool is_mixed = roll.one_in(4);
    // Yields 0 unless the burst is mixed, which keeps the sizes and strides within other bursts
    // alike.
    const auto more = [&] {
      return is_mixed && roll.one_in(where.is_hdr ? 3 : 12) ? roll.between(1, 40) : 0;
    };
    // About a quarter of the side, and even: 100 / 8 * 2 + 2 = 26. Once in 8 it is anything from 0
    // to one more than the side.
    const auto small = [&](int side) {
      return roll.one_in(8) ? roll.between(0, std::max(side, 0) + 1) : side / 8 * 2 + 2;
    };
    const ruk_size pv_sides = {small(sides.width), small(sides.height)};
    // The third choice fills a row up to a multiple of 32: for a width of 100, -100 & 31 is 28,
    // which makes 128.
    const int gap = roll.one_of({0, 0, -sides.width & 31, roll.between(1, 70)});

    content shown = room;
    for (int i = 0; i < count; i++) {
      if ((i == 0 || is_mixed) && roll.one_in(2)) shown = content(roll.between(black, room));
      const ruk_size own = {sides.width + more(), sides.height + more()};
      inputs[i] = given.make(own, gap + more(), shown);
      const bool is_packed = roll.one_in(where.is_hdr ? 6 : 60);
      input_pvs[i] = given.make(pv_sides, more(), shown, is_packed);
    }
    output = written.make(sides, roll.one_of({0, gap}), flat);
    output_pv = written.make(pv_sides, roll.one_of({0, 0, 5}), flat);
  }

  // Kept apart so that the inputs' buffers can be compared before and after a call without the
  // outputs among them.
  frames given, written;
  std::vector<qz_frame> inputs, input_pvs;
  qz_frame output, output_pv;
};

// What else a host hands over ---------------------------------------------------------------------

// A record of any payload, and now and then some bytes around it spoilt or cut off.
bytes tuning_for(mischief& roll, target where) {
  if (roll.one_in(8)) return roll.noise(roll.between(0, 80));
  std::array<uint8_t, 10> payload;
  for (uint8_t& byte : payload) {
    byte = roll.one_of<uint8_t>({0, 255, roll.any<uint8_t>(), roll.any<uint8_t>()});
  }
  if (!roll.one_in(4)) {  // a level that has a meaning
    payload[0] = roll.between(0, 2);
    payload[1] = 0;
  }
  const tuning_blob blob(where.is_hdr ? 708 : 707, payload);
  const auto* const start = static_cast<const uint8_t*>(blob.data.data);
  // May cut the record at any length. Byte 4 then takes the length that is left, before the loop
  // below spoils bytes at random; an empty record skips that loop.
  bytes made(start, start + (roll.one_in(8) ? roll.between(0, blob.size) : blob.size));
  if (made.size() > 4) made[4] = made.size();
  while (!made.empty() && roll.one_in(4)) {
    made[roll.between(0, made.size() - 1)] = roll.any<uint8_t>();
  }
  return made;
}

std::vector<uint16_t> gamma_table(mischief& roll) {
  std::vector<uint16_t> table(roll.one_of({0, 0, 1, 1023, 1024, 1024, 1024, 1500}));
  const int shape = roll.between(0, 4);
  const uint16_t level = roll.one_of<uint16_t>({0, 128, 255, 256, 65535});
  for (int i = 0; i < std::ssize(table); i++) {
    // One shape holds for the whole table. Over 1024 entries i / 4 climbs from 0 to 255; in a
    // table of 1500 the falling shape passes below 0 and wraps, its last value of -119 becoming
    // 65417.
    const int values[] = {level, i / 4, 255 - i / 4, roll.any<uint8_t>(), roll.any<uint16_t>()};
    table[i] = values[shape];
  }
  return table;
}

// Its paths stay inside the folder.
std::string configuration(mischief& roll, const test_folder& folder) {
  const auto text = [&] {
    const bytes made = roll.noise(roll.between(0, 300));
    return std::string(made.begin(), made.end());
  };
  std::string file;
  while (!roll.one_in(8)) {
    const std::string key =
        roll.one_of({"timestamp", "dump", "filename", "dirname", "log_dest", "log_level",
                     "print_time", "print_func_name", "print_line", "", ""});
    std::string value =
        roll.one_of<std::string>({text(), std::to_string(roll.wild()), "on", "%s%n", "ffffffff"});
    if (key == "filename" || key == "dirname") {
      // Slashes go before the folder's path is put in front, as a value such as a/../../b would
      // otherwise lead out of it.
      std::erase(value, '/');
      value = folder.file(roll.one_in(2) ? "" : value);
    }
    file += key + "=" + value + roll.one_of({"\n", "\n", "\r\n", "=\n"});
  }
  return file;
}

// Calls -------------------------------------------------------------------------------------------

bool was_refused(qz_lx_err status) {
  // Some refusals show only in the log: a failed check of the frames need not return either of the
  // two statuses below.
  const auto refuses = [](auto& line) { return line.ends_with("frames check failed."); };
  return status == QZ_LX_ERR_BAD_ARGUMENT || status == QZ_LX_ERR_SIZE_MISMATCH ||
         std::ranges::any_of(host_lines, refuses);
}

qz_lx_err compose(mischief& roll, any_host& host, target where, ruk_size sides) {
  const int usual_count = where.is_hdr ? 3 : roll.between(1, 3);
  const int count = roll.one_in(8) ? roll.between(-1, 12) : usual_count;
  burst call(roll, where, sides, count);

  const std::vector<uint16_t> gamma = gamma_table(roll);
  const qz_lx_hdr_runtime_params of_hdr = {
      roll.or_null(gamma.data(), 8), {}, uint32_t(gamma.size())};
  std::vector<int32_t> ignored(call.inputs.size());
  for (int32_t& flag : ignored) flag = roll.one_of({0, 0, 1, -1});
  qz_lx_runtime_params of_ull = {};
  of_ull.gain_a = roll.gain();
  of_ull.gain_b = roll.one_in(2) ? 1 : roll.gain();
  of_ull.frames_to_ignore = roll.one_in(4) ? ignored.data() : nullptr;

  const std::list<bytes> before = call.given.buffers;
  const auto pass = [&](auto* pointer) { return roll.or_null(pointer, 200); };
  // Earlier lines are dropped, since was_refused reads host_lines and would take an old refusal
  // for one of this call.
  take_host_lines();
  const qz_lx_err status =
      host.compose(pass(&call.output), pass(&call.output_pv), pass(call.inputs.data()),
                   pass(call.input_pvs.data()), count, pass(&of_hdr), pass(&of_ull));
  EXPECT_TRUE(!was_refused(status) || call.given.buffers == before);
  return status;
}

// Now and then to a lower level than the machine's own, which the library has chosen on loading.
void slow_down(mischief& roll) {
  // The index is read on the first call, before it is lowered here, and every roll is cut to it.
  // No call then asks for instructions that the machine lacks.
  static const int own = ruk_dispatch_index;
  ruk_dispatch_index = std::min(roll.between(0, 4 * ruk_cpu_avx2), own);
}

// An instance, as a rule of the frames' size, and a call or two on it.
void use_an_instance(mischief& roll, target where) {
  any_host host;
  slow_down(roll);
  host.unit.api.isp_model = roll.one_of({77, 7730, 7731});
  const ruk_size sides = roll.sides();
  const bytes tuning = tuning_for(roll, where);
  const qz_lx_binary_data blob = {tuning.data(), uint32_t(tuning.size())};
  // Flushed before the instance is made, so that a crash leaves the target and the size on the
  // screen.
  std::printf("%s %dx%d", where.name, sides.width, sides.height);
  std::fflush(stdout);
  where.id = roll.about(where.id, 100);
  // Each side given to the instance is off once in 30, so instance and frames may disagree. The
  // blob points into tuning, which lives to the end of the function.
  const qz_lx_err made = host.make_instance(where, roll.about(sides.width, 30),
                                            roll.about(sides.height, 30), roll.or_null(&blob, 2));
  EXPECT_EQ(made == QZ_LX_ERR_NONE, host.has_instance());
  // Composes whether or not an instance was made, so that a call without one is tried too. The
  // second call rolls new sides, which as a rule are not those of the instance.
  std::printf(": %d", compose(roll, host, where, sides));
  if (roll.one_in(8)) std::printf(", %d", compose(roll, host, where, roll.sides()));
}

// An image whose planes each hold just their rows. Once in a while one is missing.
qz_lx_planar_image image_of(mischief& roll, int type, ruk_size sides, std::list<bytes>& planes) {
  constexpr struct {
    int pixel_size, planes;
    bool is_420;
  } layouts[] = {{1, 1, false}, {2, 1, false}, {2, 1, false}, {1, 3, false}, {1, 3, true},
                 {1, 2, true},  {1, 2, true},  {1, 3, false}, {3, 1, false}, {4, 1, false}};
  // The type may be wild. Taken as unsigned, -1 is 4294967295 and picks layout 5, so the index
  // stays within the ten.
  const auto [pixel_size, count, is_420] = layouts[uint32_t(type) % 10];
  const int row = sides.width * pixel_size;
  const int stride = row + roll.one_of({0, 0, 0, 1, 37, 37, -roll.between(0, std::max(row, 0))});
  void* data[3] = {};
  for (int k = 0; k < count; k++) {
    const int rows = k > 0 && is_420 ? sides.height / 2 : sides.height;
    // The caller's list holds the planes and has to outlive the image, which only points into
    // them.
    data[k] = roll.or_null(
        planes.emplace_back(roll.noise(std::max(rows, 0) * std::max(stride, 0))).data(), 60);
  }
  return {sides.width, sides.height, stride, type, 0, data[0], data[1], data[2]};
}

void use_images(mischief& roll) {
  const any_host host;
  slow_down(roll);
  const qz_lx_ops_table& library = *GetLxLibrary();
  std::printf("images");
  std::fflush(stdout);
  const auto any_type = [&] {
    return roll.about(roll.one_of({3, 4, 5, 7, roll.between(0, 9)}), 20);
  };
  const ruk_size sides = roll.sides();
  const int type = any_type();
  std::list<bytes> planes;
  const qz_lx_planar_image source = image_of(roll, type, sides, planes);
  qz_lx_planar_image converted =
      image_of(roll, any_type(), roll.one_in(4) ? roll.sides() : sides, planes);
  qz_lx_planar_image scaled = image_of(roll, roll.about(type, 20), roll.sides(), planes);
  std::printf(": %d", library.planar_image_convert(roll.or_null(&source, 50),
                                                   roll.or_null(&converted, 50)));
  std::printf(", %d", library.scale_frame(roll.or_null(&source, 50), roll.or_null(&scaled, 50),
                                          roll.about(roll.between(0, 5), 20),
                                          roll.about(roll.between(0, 2), 20)));
  library.planar_image_free(
      library.planar_image_alloc(roll.about(sides.width, 4), roll.about(sides.height, 4), type));
  library.frame_free(
      library.frame_alloc(roll.about(sides.width, 4), roll.about(sides.height, 4), any_type()));
}

void make_call(int64_t number) {
  mischief roll(number);
  const test_folder folder;
  const std::string config_path = folder.file("lx.cfg"), log_path = folder.file("lx.log"),
                    dump_folder = folder.file("");
  // These are plain pointers into the strings above, which have to live until the library is done
  // with them.
  platform::config_path = config_path.c_str();
  platform::log_path = log_path.c_str();
  platform::dump_folder = dump_folder.c_str();
  if (roll.one_in(6)) std::ofstream(config_path) << configuration(roll, folder);
  platform::set_worker_count(roll.one_of({0, 0, 2}));
  std::optional<failing_allocation> failure;
  if (roll.one_in(12)) {
    failure.emplace(roll.between(0, roll.one_of({20, 300})), failing_allocation::of_any_kind);
  }

  std::printf("call %ld, ", number);
  const size_t kind = number % (std::size(targets) + 1);
  kind < std::size(targets) ? use_an_instance(roll, targets[kind]) : use_images(roll);
  std::puts("");
}

TEST(hostile_calls, end_with_a_status_inside_their_buffers) {
  // Stops at the first failed expectation, so the last line printed is that of the call to blame.
  for (int64_t number = first_call; number < first_call + call_count && !HasFailure(); number++) {
    // Each call sets the alarm anew, so the 300 seconds hold for one call, not for the whole run.
    alarm(300);  // for one that does not end
    make_call(number);
  }
}

}  // namespace

int main(int argc, char** argv) {
  // Goes first, as it takes its own flags out of argv and leaves the count and the first number at
  // 1 and 2.
  testing::InitGoogleTest(&argc, argv);
  if (argc > 1) call_count = std::atoll(argv[1]);
  if (argc > 2) first_call = std::atoll(argv[2]);
  return RUN_ALL_TESTS();
}
