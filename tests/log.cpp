// The log: its destinations, the form of its lines, and timing lines.
#include "base/log.h"

#include <barrier>
#include <cstring>
#include <thread>

#include "host.h"

namespace {

// Installs the log with a destination and the fixture's config, writes through the message, plain
// and timing calls, and compares what arrives: lines collected by the host's callbacks, the
// content of a file, or captured stderr. A process has one log at a time and a second init is
// refused, so TearDown uninstalls what a test has left. Settings are changed in config before
// init, and a test that wants another destination uninstalls the last one first.
class log : public testing::Test {
 protected:
  void TearDown() override { qz_lx_log_uninit(); }

  qz_lx_log_config config = {.dirname = "/dumps", .env = &host_log};
};

// Sends nine messages, from -1 to 7, of which only 0 to 5 are levels. The text of a message is its
// number, so an expected line shows which callback a level went to.
void write_one_of_each_level() {
  for (int level = QZ_LX_LOG_FATAL - 1; level <= QZ_LX_LOG_TRACE + 2; level++) {
    qz_lx_log_message(qz_lx_log_level(level), "M", "f", "7", "%d", level);
  }
}

TEST_F(log, sends_each_level_to_its_callback) {
  const auto taken = [&](qz_lx_log_env env, int level) {
    config.env = &env;
    config.log_level = level;
    EXPECT_EQ(qz_lx_log_init(QZ_LX_LOG_DEST_EXTERNAL, config), 0);
    write_one_of_each_level();
    EXPECT_EQ(qz_lx_log_plain("plain\n"), 0);
    // Has to come before the return: the log was given a pointer to env, which lives only as long
    // as this call, and the next init would be refused.
    qz_lx_log_uninit();
    return take_host_lines();
  };
  const auto [debug, error, info] = host_log;
  EXPECT_EQ(taken({debug, error, info}, 5),
            (lines{"error [F][M::] 0", "error [E][M::] 1", "info [W][M::] 2", "info [I][M::] 3",
                   "debug [D][M::] 4", "debug [T][M::] 5", "info plain\n"}));
  // Without an error callback its levels go to info, and without info as well they go to debug.
  // The plain line has no such way out: it needs the info callback, and level 1 holds it back too,
  // yet qz_lx_log_plain returns 0.
  EXPECT_EQ(taken({debug, nullptr, info}, 1), (lines{"info [F][M::] 0", "info [E][M::] 1"}));
  EXPECT_EQ(taken({debug, nullptr, nullptr}, 3), (lines{"debug [F][M::] 0", "debug [E][M::] 1",
                                                        "debug [W][M::] 2", "debug [I][M::] 3"}));
  // Levels 0 to 3 and the plain line; debug and trace are dropped, not passed to another callback.
  EXPECT_EQ(taken({nullptr, error, info}, 5).size(), 5u);
  EXPECT_EQ(taken({debug, error, info}, 9).size(), 7u);  // there are no levels above 5
  EXPECT_EQ(taken({nullptr, nullptr, nullptr}, 5), lines{});
}

TEST_F(log, puts_together_what_the_settings_ask_for) {
  config.print_level = config.print_module_name = false;
  config.print_line = config.print_func_name = true;
  ASSERT_EQ(qz_lx_log_init(QZ_LX_LOG_DEST_EXTERNAL, config), 0);
  // Must stay directly above the LX_LOG, whose own line number is expected in the header.
  const std::string line = std::to_string(__LINE__ + 1);
  LX_LOG(ERROR, QZ_LX_HDR, "HDR instance not %s.", "set");
  EXPECT_EQ(take_host_lines(), lines{"error [:TestBody:" + line + "] HDR instance not set."});

  const std::string long_text(2000, 'x');
  LX_LOG(ERROR, QZ_LX_HDR, "%s", long_text.c_str());
  // A message is cut to 999 characters, its header included. The host's callback puts "error "
  // before it.
  EXPECT_EQ(take_host_lines()[0].size(), 999 + std::strlen("error "));
}

TEST_F(log, writes_whole_lines_from_many_threads_to_a_file) {
  const test_folder folder;
  const std::string path = folder.file("lx.log");
  std::strcpy(config.filename, path.c_str());
  config.print_time = true;
  ASSERT_EQ(qz_lx_log_init(QZ_LX_LOG_DEST_FILE, config), 0);
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; i++) {
    threads.emplace_back([] {
      for (int j = 0; j < 100; j++) LX_LOG(ERROR, QZ_LX_HDR, "%s", "a line of the log");
    });
  }
  for (std::thread& thread : threads) thread.join();
  // The log is still installed here, so the lines must have reached the file without waiting for
  // it to be closed.
  std::istringstream written(content_of(path));
  int count = 0;
  for (std::string line; std::getline(written, line); count++) {
    // Skips the time, which differs from line to line. Two threads' lines run together would not
    // match.
    EXPECT_EQ(line.substr(line.find(']')), "][E][QZ_LX_HDR::] a line of the log");
    EXPECT_LE(std::stoull(line.substr(1)), UINT32_MAX);
  }
  EXPECT_EQ(count, 400);
}

TEST_F(log, keeps_its_file_from_the_children_of_the_host_and_closes_it) {
  const test_folder folder;
  std::strcpy(config.filename, folder.file("lx.log").c_str());
  ASSERT_EQ(qz_lx_log_init(QZ_LX_LOG_DEST_FILE, config), 0);
  const auto is_open_in = [&](std::string process) {
    // The shell's $PPID is this test process, while "self" is the ls that the shell starts, which
    // would show a descriptor that had been inherited. The result is grep's: 0 if the file is
    // listed.
    const std::string search = "ls -l /proc/" + process + "/fd | grep -q '";
    return std::system((search + config.filename + "'").c_str()) == 0;
  };
  EXPECT_TRUE(is_open_in("$PPID") && !is_open_in("self"));
  qz_lx_log_uninit();
  EXPECT_FALSE(is_open_in("$PPID"));

  ASSERT_EQ(qz_lx_log_init(QZ_LX_LOG_DEST_CONSOLE, config), 0);
  qz_lx_log_uninit();
  EXPECT_TRUE(std::filesystem::exists("/proc/self/fd/1"));  // the host's own
}

// A host may take a lock in its callback, and hold it around a call that logs.
TEST_F(log, lets_threads_meet_in_a_callback) {
  // Static, since a callback is a plain function pointer and its lambda can capture nothing. If
  // the log held a lock around the callback, the first thread would wait here for a second that
  // could not get in.
  static std::barrier both(2);
  static constexpr qz_lx_log_env host = {
      .debug = nullptr,
      .error = [](const char*, void*) { both.arrive_and_wait(); },
      .info = nullptr};
  config.env = &host;
  ASSERT_EQ(qz_lx_log_init(QZ_LX_LOG_DEST_EXTERNAL, config), 0);
  const auto speak = [] { LX_LOG(ERROR, QZ_LX_HDR, "a line"); };
  alarm(60);  // for one that waits in vain
  std::thread other(speak);
  speak();
  other.join();
  alarm(0);
}

TEST_F(log, writes_timing_lines) {
  ASSERT_EQ(qz_lx_log_init(QZ_LX_LOG_DEST_EXTERNAL, config), 0);
  const std::string now = qz_lx_log_get_timestamp().text;
  // Year and month only, so that a midnight between the two time stamps seldom matters.
  const std::string month = " @ (" + now.substr(0, 4) + "-" + now.substr(4, 2) + "-";
  const auto consumed = [&](qz_lx_time_stamp start, qz_lx_time_stamp end) {
    qz_lx_log_timing("stage", 3, 42, &end, &start);
    const std::string line = take_host_lines().at(0);
    EXPECT_NE(line.find(month), line.npos) << line;
    EXPECT_EQ(line.back(), '\n');
    return line.substr(0, line.find(" @"));
  };
  const std::string stage = "info                          stage (03): 00000042 consumed ";
  // The stamps, in seconds and microseconds, are only 400 microseconds apart but lie in different
  // milliseconds, and the line says 1 ms.
  EXPECT_EQ(consumed({5, 999900}, {6, 300}), stage + "   1 ms");
  EXPECT_EQ(consumed({5, 0}, {7, 500000}), stage + "2500 ms");
  // Wider than the four columns of the field, and still written in full.
  EXPECT_EQ(consumed({5, 0}, {5005, 0}), stage + "5000000 ms");
}

TEST_F(log, is_installed_once) {
  EXPECT_EQ(qz_lx_log_message(QZ_LX_LOG_ERROR, "", "", "", "dropped"), -1);
  EXPECT_EQ(qz_lx_log_plain("dropped"), -1);
  EXPECT_EQ(qz_lx_log_get_level(), 0);
  EXPECT_STREQ(qz_lx_log_get_dump_dir(), "");
  EXPECT_STREQ(qz_lx_log_get_timestamp().text, "");
  // An unknown destination is no error but installs nothing: the level stays 0, and the init below
  // succeeds.
  EXPECT_EQ(qz_lx_log_init(7, config), 0);
  EXPECT_EQ(qz_lx_log_get_level(), 0);

  EXPECT_EQ(qz_lx_log_init(QZ_LX_LOG_DEST_EXTERNAL, config), 0);
  EXPECT_EQ(qz_lx_log_get_level(), 3);
  EXPECT_STREQ(qz_lx_log_get_dump_dir(), "/dumps");
  EXPECT_EQ(std::strlen(qz_lx_log_get_timestamp().text), std::strlen("20150101_123000"));
  // The refusal is reported through the log that is already there, which stays in use.
  EXPECT_EQ(qz_lx_log_init(QZ_LX_LOG_DEST_CONSOLE, config), -1);
  EXPECT_EQ(take_host_lines(),
            lines{"error [E][QZ_LX_LOGGER::] QZ_LX_LOGGER: Logger already initialized"});
}

TEST_F(log, complains_of_what_it_cannot_install) {
  const auto complaint = [&](int destination) {
    testing::internal::CaptureStderr();
    EXPECT_EQ(qz_lx_log_init(destination, config), -1);
    return testing::internal::GetCapturedStderr();
  };
  config.env = nullptr;
  EXPECT_EQ(complaint(QZ_LX_LOG_DEST_EXTERNAL),
            "QZ_LX_LOGGER: External logging environment isn't provided\n"
            "QZ_LX_LOGGER: Could not initialize external logger\n");
  std::strcpy(config.filename, "/no/such/folder");
  EXPECT_EQ(complaint(QZ_LX_LOG_DEST_FILE),
            "QZ_LX_LOGGER: Could not open log file /no/such/folder"
            "QZ_LX_LOGGER: Could not initialize file logger, check file path/name\n");
}

}  // namespace
