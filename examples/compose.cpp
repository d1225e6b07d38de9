// lx-compose: a host of the library that composes JPEG photographs.
#include <getopt.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <chrono>
#include <cmath>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <future>
#include <memory>
#include <mutex>
#include <numeric>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "jpeg.h"
#include "lx.h"

namespace {

using example::photograph;
using example::picture;

// Composes JPEG files into one through the library, as a command-line program. The command line
// becomes a request, a table picks the command, and the command reads the photographs, starts the
// library, composes, and leaves writing and reporting to a common last step. Errors travel as
// exceptions to main(), which turns them into exit codes. As statuses do not tell whether frames
// were really merged, the commands compare the result with what the reference alone gives, and HDR
// also consults flags set from the log. Nothing resets these flags, so they serve one composition
// per process.
constexpr char help[] = R"(Usage: lx-compose hdr DARK MIDDLE BRIGHT -o OUTPUT
       lx-compose ull FIRST [FURTHER...] -o OUTPUT

hdr composes three exposures of one scene, about 2 EV apart, into one picture
that shows both its lights and its shadows; it takes them in any order. ull
composes a burst of dark, noisy frames into one that is cleaner and brighter.
The camera may be hand-held, and things may move: they stand where MIDDLE or
FIRST has them.

All files are JPEG, and the inputs have one size. OUTPUT has that size, less an
odd last row or column, and the Exif data and colour profile of MIDDLE or FIRST.

  -o, --output FILE    where the picture goes
  -t, --target NUMBER  0, the default, is version 1 of either. Version 2 of hdr,
                       the arithmetic of a camera's firmware, is 4. That of ull,
                       which denoises more and takes 10 frames, not 8, is 6
  -g, --gain NUMBER    ull: the sensor's total gain, about its ISO speed / 100;
                       the default is 32. The higher, the more noise is taken
                       out. Where version 2 leaves grain, as with some phones,
                       give twice that. It merges little below 16: up to 8 only
                       the colours, and near 8 nothing
  -h, --help           print this text

Exit status:
  0  composed
  1  failed; nothing is written
  2  the command line is wrong
  3  the inputs could not be composed, as when the camera moved too far;
     OUTPUT is written and shows MIDDLE or FIRST alone
)";

// The order gives the exit codes 0 to 3 that the help text promises, so a new status belongs at
// the end.
enum exit_status { success, failure, misuse, fallback };

struct usage_error : std::runtime_error {
  using runtime_error::runtime_error;
};

void say(const std::string& line) { std::fprintf(stderr, "lx-compose: %s\n", line.c_str()); }

// The library -------------------------------------------------------------------------------------

// The library's log is for developers, and has error lines on the best of days. Some of its lines
// tell what the statuses do not: whether HDR has composed, or why not, and which exposure it has
// left out.
bool is_composed = false, has_fallen_back = false, is_shaken = false;
// These count in the order in which the library got the frames. For hdr() that is after sorting,
// so 0 is the darkest file and not the first on the command line.
std::vector<int> frames_left_out;
bool leaves_out_unnamed_frame = false;  // version 2 does not say which

// Looks for fixed phrases anywhere in a line, so it depends on the library's exact wording. The
// lock lets lines arrive from several threads at once. hdr() reads the flags without it, after the
// compose call has returned.
void on_line(const char* line, void*) {
  static std::mutex one_at_a_time;
  const std::lock_guard lock(one_at_a_time);
  if (std::strstr(line, "HDR done!")) is_composed = true;
  if (std::strstr(line, "HDR fallback!")) has_fallen_back = true;
  if (std::strstr(line, "Camera shake too large for")) is_shaken = true;
  constexpr std::string_view named = "Camera shake too large to register frame";
  // atoi() skips the space after the phrase, so "register frame 2" gives 2. Such a line does not
  // set `is_shaken`, which needs "too large for" instead of "too large to".
  if (const char* const found = std::strstr(line, named.data())) {
    frames_left_out.push_back(std::atoi(found + named.size()));
  }
  for (const char* unnamed : {"Global motion is too large.", "Alignment estimation for the"}) {
    if (std::strstr(line, unnamed)) leaves_out_unnamed_frame = true;
  }
}

auto start_library() {
  // Static, so the table is still there if the library calls back after this function has
  // returned.
  static constexpr qz_lx_log_env log = {.debug = nullptr, .error = on_line, .info = on_line};
  qz_lx_context* context;
  qz_lx_init(&context, nullptr, &log, nullptr);
  if (!context) throw std::bad_alloc();
  return std::unique_ptr<qz_lx_context, decltype(&qz_lx_uninit)>(context, qz_lx_uninit);
}

// With sound arguments, the library fails only if memory runs out.
void check(qz_lx_err status) {
  // Statuses are tested as bits, so one that combines several kinds is still reported by number if
  // it has either of these. Any other nonzero status ends up as "out of memory" in main(), unless
  // the caller replaces it first, as hdr() does.
  if (status & (QZ_LX_ERR_BAD_ARGUMENT | QZ_LX_ERR_SIZE_MISMATCH)) {
    throw std::runtime_error("the library failed with status " + std::to_string(status));
  }
  if (status) throw std::bad_alloc();
}

// The frames of a compose call --------------------------------------------------------------------

std::string size_of(const photograph& photo) {
  return std::to_string(photo.width) + " x " + std::to_string(photo.height);
}

// Starts a task for each file, then collects them in the order of the paths, so photos[i] belongs
// to paths[i]. get() rethrows what a reader threw. The first photograph is compared with itself
// and passes; a later one of another size ends the command.
std::vector<photograph> read_all(std::span<const std::string> paths) {
  std::vector<std::future<photograph>> reading;
  for (const std::string& path : paths) reading.push_back(std::async(example::read_jpeg, path));
  std::vector<photograph> photos;
  for (std::future<photograph>& file : reading) {
    const photograph& photo = photos.emplace_back(file.get());
    if (size_of(photo) == size_of(photos[0])) continue;
    throw std::runtime_error("the sizes differ: " + photos[0].path + " is " + size_of(photos[0]) +
                             ", " + photo.path + " is " + size_of(photo));
  }
  return photos;
}

int64_t brightness(const photograph& photo) {
  // Adds up everything from the start of the luma to the start of the chroma. The 64-bit zero sets
  // the type of the sum: 4096 x 3072 samples of 255 make 3208642560, more than an int holds.
  return std::accumulate(photo.pixels.luma(0), photo.pixels.chroma(0), int64_t(0));
}

// With even sides of at most 1024 pixels.
picture post_view_of(const picture& large) {
  // Rounds up, so that the longer side fits: 4096 gives 4 and a side of 1024, but 1025 gives 2 and
  // a side of 512. Clearing the lowest bit makes a side even, as 749 becomes 748, and a very
  // narrow picture keeps 2.
  const int factor = (std::max(large.width, large.height) + 1023) / 1024;
  const auto shrunk = [&](int side) { return std::max(side / factor & ~1, 2); };
  return post_view(large, shrunk(large.width), shrunk(large.height));
}

// Owns the photographs and their small views, and lists frames that point into both. A copy of a
// burst would still have frames pointing into the original, so pass it by reference. The
// constructor builds the frames from the member and not from its argument, which has been moved
// from by then.
struct burst {
  explicit burst(std::vector<photograph> taken) : photos(std::move(taken)) {
    for (photograph& photo : photos) {
      inputs.push_back(photo.pixels.frame());
      input_pvs.push_back(post_views.emplace_back(post_view_of(photo.pixels)).frame());
    }
  }

  std::vector<photograph> photos;
  std::vector<picture> post_views;
  std::vector<qz_frame> inputs, input_pvs;
};

struct composition {
  picture result;
  double milliseconds;
};

// Has `call(output, output_pv)` fill a picture, which overwrites the burst.
template <class Call>
composition compose(const burst& burst, Call call) {
  picture result(burst.inputs[0].width, burst.inputs[0].height);
  // The library fills a small view of the result too, which is dropped when this function returns.
  picture result_pv(burst.input_pvs[0].width, burst.input_pvs[0].height);
  qz_frame output = result.frame(), output_pv = result_pv.frame();
  // The clock starts after both pictures are allocated, so the time reported is that of the
  // library call.
  const auto start = std::chrono::steady_clock::now();
  check(call(&output, &output_pv));
  const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
  return {std::move(result), time.count()};
}

// Commands ----------------------------------------------------------------------------------------

struct request {
  std::vector<std::string> inputs;
  std::string output;
  int target = QZ_LX_TARGET_HOST;
  float gain = 32;
};

// Writes the result. `why_alone` is empty, unless it shows the reference alone.
exit_status deliver(const request& request, const composition& made, const photograph& reference,
                    const std::string& why_alone) {
  // Comes before the messages and in both cases, so that with status 3 the file exists too. Only
  // the path and metadata of `reference` are used here, so it does not matter if composing has
  // overwritten its pixels.
  write_jpeg(request.output, made.result, 95, reference.metadata);
  if (!why_alone.empty()) {
    say("not composed, because " + why_alone + ": " + request.output + " shows " + reference.path +
        " alone");
    return fallback;
  }
  // The line must not get into the picture.
  std::FILE* const report = request.output == "/dev/stdout" ? stderr : stdout;
  std::fprintf(report, "%d x %d, composed in %.0f ms: %s\n", made.result.width, made.result.height,
               made.milliseconds, request.output.c_str());
  return success;
}

constexpr char no_match[] = "the other exposures could not be aligned";
constexpr char nothing_added[] = "the other frames add nothing, as when the camera moved too far";
constexpr char nothing_near_8[] = "version 2 merges nothing at a gain near 8";

// The codes of linear light in photographs: the curve of sRGB.
std::array<uint16_t, 1024> tone_curve() {
  std::array<uint16_t, 1024> codes;
  for (size_t i = 0; i < codes.size(); i++) {
    // The 1.0 makes this a division of doubles and maps the last index, 1023, to exactly 1. Index
    // 3 gives 0.00293, on the straight part, and code 10; index 512 gives 0.5005 and code 188.
    const double light = i / (codes.size() - 1.0);
    const double code =
        light < 0.0031308 ? 12.92 * light : 1.055 * std::pow(light, 1 / 2.4) - 0.055;
    codes[i] = std::lround(255 * code);
  }
  return codes;
}

exit_status hdr(const request& request) {
  if (request.inputs.size() != 3) {
    throw usage_error("hdr takes three files: a dark, a middle and a bright exposure");
  }
  std::vector<photograph> photos = read_all(request.inputs);
  std::ranges::stable_sort(photos, {}, brightness);  // cameras number them in any order
  // A copy, because the photographs are moved into the burst next and composing overwrites them
  // there. The comparison below needs the untouched pixels.
  const photograph middle = photos[1];
  const burst burst(std::move(photos));
  const int width = burst.inputs[0].width, height = burst.inputs[0].height;

  const auto context = start_library();
  qz_lx_hdr_instance* instance;
  check(qz_lx_hdr_init(&instance, context.get(), width, height, nullptr, request.target));
  // Made only after check() has passed, so a failed start is not undone here. It is declared after
  // `context` and so destroyed before it: the instance goes first, then the library.
  const std::unique_ptr<qz_lx_hdr_instance, decltype(&qz_lx_hdr_uninit)> owner(instance,
                                                                               qz_lx_hdr_uninit);
  const std::array curve = tone_curve();
  const composition made = compose(burst, [&](qz_frame* output, qz_frame* output_pv) {
    const qz_lx_hdr_runtime_params params = {curve.data(), {}, curve.size()};
    const qz_lx_err status = qz_lx_hdr_compose(instance, output, output_pv, burst.inputs.data(),
                                               burst.input_pvs.data(), 3, &params);
    // In version 1 this one status is let through, and the comparison with the middle exposure
    // then decides what is reported. In version 2 it goes to check() and ends the command.
    const bool has_picture = request.target == QZ_LX_TARGET_HOST && status == QZ_LX_ERR_INTERNAL;
    return has_picture ? QZ_LX_ERR_NONE : status;
  });

  // The fallback is a copy of the middle exposure. A composition may equal that too, as when all
  // three are alike: then the log tells, unless it is configured to go elsewhere.
  if (!is_composed && made.result == middle.pixels) {
    // An exposure may be shifted by 3.9% of a side, and downward by three rows less.
    const bool is_too_small = width < 8 || 0.039 * height < 3;
    const bool is_too_wide = request.target == QZ_LX_TARGET_REF && width > 8064;
    // The first reason that holds is given, the limits on size before what the log told. A height
    // of 76 is too small, as 0.039 x 76 is 2.96, while 77 gives 3.003 and passes.
    return deliver(request, made, middle,
                   is_too_small                    ? "the pictures are too small"
                   : is_too_wide                   ? "version 2 takes no more than 8064 columns"
                   : has_fallen_back && !is_shaken ? "memory ran out"
                                                   : no_match);
  }
  // lx.h lists what may be the reason.
  const std::string left_out = " is left out, because it could not be aligned with " + middle.path;
  // A number outside 0 to 2 makes at() throw, and the command then fails before anything is
  // written.
  for (const int frame : frames_left_out) say(burst.photos.at(frame).path + left_out);
  if (leaves_out_unnamed_frame) say("an exposure" + left_out);
  return deliver(request, made, middle, "");
}

exit_status ull(const request& request) {
  if (request.inputs.empty()) throw usage_error("ull takes the files of a burst");
  const size_t limit = request.target == QZ_LX_TARGET_HOST ? 8 : 10;
  const std::span<const std::string> paths(request.inputs);
  // Cuts the list before reading, so files beyond the limit are not even opened by read_all().
  const burst all(read_all(paths.first(std::min(paths.size(), limit))));
  // Has to be copied before the first composition, which overwrites the pixels in `all`. It is the
  // input of the second composition, which shows what the first frame gives alone.
  const burst first(std::vector{all.photos[0]});
  const int width = all.inputs[0].width, height = all.inputs[0].height;
  if (std::min(width, height) < 64) throw std::runtime_error("the pictures are too small");

  const auto context = start_library();
  qz_lx_ull_handle* handle;
  check(qz_lx_ull_init(&handle, context.get(), width, height, nullptr, request.target));
  const std::unique_ptr<qz_lx_ull_handle, decltype(&qz_lx_ull_uninit)> owner(handle,
                                                                             qz_lx_ull_uninit);
  const auto compose_frames = [&](const burst& burst) {
    return compose(burst, [&](qz_frame* output, qz_frame* output_pv) {
      qz_lx_runtime_params params = {};
      // The whole gain goes into the first factor and the second stays 1.
      params.gain_a = request.gain;
      params.gain_b = 1;
      return qz_lx_ull_compose(handle, output, output_pv, burst.inputs.data(),
                               burst.input_pvs.data(), int(burst.inputs.size()), &params);
    });
  };
  const composition made = compose_frames(all);
  if (paths.size() > limit) {
    say("only the first " + std::to_string(limit) + " frames are used");
  }
  // No status tells whether the others took part. If not, the first gives the same without them.
  const bool is_alone = all.photos.size() > 1 && made.result == compose_frames(first).result;
  // About there the built-in noise numbers put no difference down to noise.
  const bool is_near_8 =
      request.target == QZ_LX_TARGET_V2_REF && request.gain > 7.5 && request.gain < 9;
  // Chosen in any case, but used only if the result equals that of the first frame alone. "Near 8"
  // is above 7.5 and below 9, and only in version 2.
  const char* const reason = is_near_8 ? nothing_near_8 : nothing_added;
  // A burst of one file has no others to miss, so it counts as composed. The time reported is that
  // of the first composition, without the second one made for comparison.
  return deliver(request, made, all.photos[0], is_alone ? reason : "");
}

// `second_target` is the one target a command takes besides QZ_LX_TARGET_HOST. run() refuses all
// others before the call, so the commands need to tell only two versions apart.
constexpr struct {
  std::string_view name;
  exit_status (*run)(const request&);
  int second_target;
} commands[] = {{"hdr", hdr, QZ_LX_TARGET_REF}, {"ull", ull, QZ_LX_TARGET_V2_REF}};

template <class Number>
Number number_of(const char* option, std::string_view text) {
  Number number;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
  // The error is tested first, as `number` has no value if nothing was parsed. The whole text must
  // be used up, so "4x" is refused, as are an empty text, "-1" and, for the gain, "nan", which is
  // not >= 0.
  if (error == std::errc() && end == text.end() && number >= 0) return number;
  throw usage_error(std::string(option) + " takes a number from 0, not " + std::string(text));
}

exit_status run(int count, char** words) {
  constexpr option options[] = {{"output", required_argument, nullptr, 'o'},
                                {"target", required_argument, nullptr, 't'},
                                {"gain", required_argument, nullptr, 'g'},
                                {"help", no_argument, nullptr, 'h'},
                                {}};
  request request;
  // The colon that opens the option string makes getopt_long() return ':' for a missing value and
  // keep its own messages to itself. The empty last entry of `options` ends the table.
  for (int letter; (letter = getopt_long(count, words, ":o:t:g:h", options, nullptr)) != -1;) {
    switch (letter) {
      case 'o':
        request.output = optarg;
        break;
      case 't':
        request.target = number_of<int>("--target", optarg);
        break;
      case 'g':
        request.gain = number_of<float>("--gain", optarg);
        break;
      case 'h':
        std::fputs(help, stdout);
        return success;
      case ':':
        throw usage_error(std::string(words[optind - 1]) + " needs a value");
      default:
        // `optopt` holds an unknown short letter. For an unknown long option it is 0, and the word
        // itself is shown.
        throw usage_error("there is no option " +
                          (optopt ? std::string{'-', char(optopt)} : words[optind - 1]));
    }
  }
  if (optind == count) throw usage_error("a command is missing");
  const std::string name = words[optind];
  request.inputs.assign(words + optind + 1, words + count);
  for (const auto& command : commands) {
    if (command.name != name) continue;
    if (request.output.empty()) throw usage_error("-o OUTPUT is missing");
    for (const std::string& input : request.inputs) {
      std::error_code ignored;
      // Compares the files and not their names, so another path or a link to an input is caught as
      // well. An OUTPUT that does not exist yet is not equivalent to anything, and the error code
      // keeps that from throwing.
      if (!std::filesystem::equivalent(input, request.output, ignored)) continue;
      throw usage_error("OUTPUT would replace the photograph " + input);
    }
    if (request.target != QZ_LX_TARGET_HOST && request.target != command.second_target) {
      throw usage_error(name + " has no target " + std::to_string(request.target));
    }
    return command.run(request);
  }
  throw usage_error("there is no command " + name);
}

}  // namespace

// The order of the handlers matters: the first two types derive from std::exception, so the last
// handler would swallow them if it came earlier.
int main(int count, char** words) try {
  std::signal(SIGXFSZ, SIG_IGN);  // a file beyond the limit is an error, as on a full disk
  return run(count, words);
} catch (const usage_error& error) {
  say(error.what() + std::string(" (see lx-compose --help)"));
  return misuse;
} catch (const std::bad_alloc&) {
  say("out of memory");
  return failure;
} catch (const std::exception& error) {
  say(error.what());
  return failure;
}
