// The configuration file, and the library's start and end.
#include "api/library.h"

#include "api/config.h"
#include "host.h"
#include "platform/platform.h"

namespace {

class library : public testing::Test {
 protected:
  void SetUp() override { platform::config_path = config_file.c_str(); }
  void TearDown() override {
    qz_lx_core_uninit(nullptr);
    platform::config_path = "/etc/lx.cfg";
  }

  void configure(const std::string& text) { std::ofstream(config_file) << text; }

  qz_lx_settings settings_of(const std::string& text) {
    configure(text);
    return qz_lx_read_settings();
  }

  const test_folder folder;
  const std::string config_file = folder.file("lx.cfg");
};

TEST_F(library, logs_to_the_host_without_a_configuration) {
  const qz_lx_settings settings = qz_lx_read_settings();
  EXPECT_EQ(settings.log_dest, QZ_LX_LOG_DEST_EXTERNAL);
  EXPECT_EQ(settings.log.log_level, 3);
  EXPECT_EQ(settings.log.log_frame_level, 0);
  EXPECT_TRUE(settings.log.print_level && settings.log.print_module_name);
  EXPECT_FALSE(settings.log.print_time || settings.log.print_func_name || settings.log.print_line);
  EXPECT_STREQ(settings.log.dirname, platform::dump_folder);
}

TEST_F(library, reads_its_configuration) {
  const auto open_files = [] {
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
  };
  const auto open_before = open_files();
  qz_lx_settings settings = settings_of(
      "log_dest=0\r\n"
      "dirname=/a folder/with=two\r\n"
      "log_level = 5\n"
      "#print_line=on\n"
      "print_time=only\n"
      "print_level=ON\n"
      "log_frame_level=3\n"
      "==dump==400");
  EXPECT_EQ(settings.log_dest, 0);
  EXPECT_STREQ(settings.log.filename, platform::log_path);
  EXPECT_STREQ(settings.log.dirname, "/a folder/with");
  EXPECT_EQ(settings.log.log_level, 3);
  EXPECT_FALSE(settings.log.print_line);
  EXPECT_TRUE(settings.log.print_time);
  EXPECT_FALSE(settings.log.print_level);
  EXPECT_EQ(settings.dump_mask, 0x400u);
  EXPECT_EQ(settings.log.log_frame_level, 1);

  EXPECT_EQ(settings_of("dump=0x0\nlog_frame_level=3\n").log.log_frame_level, 0);
  EXPECT_EQ(settings_of("log_level= -1x\nlog_level=abc\nlog_level=\n").log.log_level, -1);
  // The 128th character begins a line of its own.
  EXPECT_EQ(settings_of(std::string(127, 'x') + "log_level=4").log.log_level, 4);

  EXPECT_TRUE(settings_of("timestamp=on\ntimestamp=\n").timestamp_flag);
  EXPECT_FALSE(settings_of("timestamp=on\ntimestamp=yes\n").timestamp_flag);
  EXPECT_EQ(open_files(), open_before);
}

TEST_F(library, starts_and_ends) {
  configure("timestamp=on\ndump=1\nprint_func_name=on\n");
  qz_lx_acc_api acc = {};
  const qz_lx_mem_callbacks mem = {};
  qz_lx_context* context = nullptr;
  qz_lx_core_init(&context, &acc, &host_log, &mem);
  ASSERT_NE(context, nullptr);
  EXPECT_EQ(context->acc, &acc);
  EXPECT_EQ(context->env, &host_log);
  EXPECT_EQ(context->mem, &mem);
  EXPECT_TRUE(qz_lx_get_timestamp_flag());
  EXPECT_EQ(qz_lx_get_dump_mask(), 1u);
  EXPECT_EQ(take_host_lines(), lines{});

  qz_lx_core_init(nullptr, &acc, &host_log, &mem);
  EXPECT_EQ(take_host_lines(),
            (lines{"error [E][QZ_LX_LOGGER:qz_lx_log_init:] "
                   "QZ_LX_LOGGER: Logger already initialized",
                   "error [E][QZ_LX_INIT:qz_lx_core_init:] NULL pointer passed as argument."}));

  qz_lx_core_uninit(context);
  EXPECT_FALSE(qz_lx_get_timestamp_flag());
  EXPECT_EQ(qz_lx_get_dump_mask(), 0u);
  EXPECT_EQ(qz_lx_log_plain("dropped"), -1);
}

}  // namespace
