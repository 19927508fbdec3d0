/*
 * Drives the one shared log instance against a temporary folder named after the process id, and
 * checks what reaches the text file, how paths are built and what an ini file sets. The fixture
 * puts level, mode and directory back afterwards, because the instance outlives the test.
 */
#include "platform/base/ovlog.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <sstream>

namespace orvane {
namespace {

class Log : public ::testing::Test {
protected:
    Log() : folder(std::filesystem::temp_directory_path() / ("orvane_log_" + std::to_string(::getpid()))) {
        OVLog::m_instance.SetDirectory(folder);  // the log makes it
    }
    // The directory is changed before the folder is removed, so the log no longer points at it.
    ~Log() override {
        OVLog::m_instance.SetLevel(0);
        OVLog::m_instance.SetMode(0);
        OVLog::m_instance.SetDirectory("");
        std::filesystem::remove_all(folder);
    }
    std::string Written() const {
        OVLog::m_instance.OutputCacheLog();
        std::stringstream text;
        text << std::ifstream(folder / "OrvaneLog.txt").rdbuf();
        return text.str();
    }

    std::filesystem::path folder;
};

TEST_F(Log, WritesWhatLevelAndModeAllow) {
    const std::string longText(100000, 'x');
    OVLog::m_instance.WriteTextLog(0, "%s", "no mode");
    OVLog::m_instance.SetMode(LOG_MODE_TEXT);
    OVLog::m_instance.SetLevel(5);
    OVLog::m_instance.WriteTextLog(9, "too deep");
    // Level 5 equals the limit and passes, while 9 lies above it. The long text shows that a
    // message is not cut at 100000 characters.
    OVLog::m_instance.WriteTextLog(5, "%s %d", longText.c_str(), 7);
    EXPECT_EQ(Written(), longText + " 7\n");
}

TEST_F(Log, NamesFromOutsideStayInTheFolder) {
    OVLog::m_instance.AddDirLayer("..");
    OVLog::m_instance.AddDirLayer("a/../b");
    const std::string path = OVLog::m_instance.MakeImagePath("[%s]Image.png", "../../etc");
    OVLog::m_instance.PopDirLayer();
    OVLog::m_instance.PopDirLayer();
    // Slashes become underscores, and a layer that is just ".." becomes "__", so no part can climb
    // out.
    EXPECT_EQ(path, (folder / "__" / "a_.._b" / "[.._.._etc]Image.png").string());
}

TEST_F(Log, ReadsItsFile) {
    std::filesystem::create_directories(folder);
    std::ofstream(folder / "Log.ini") << "[Other]\nLevel=1\n[Log]\n Level = 7 \r\nMode=3\nDirectory=.\nunknown\n";
    EXPECT_TRUE(InitLog(folder / "Log.ini"));
    EXPECT_EQ(OVLog::m_instance.GetLevel(), 7);
    // Level 7 comes from [Log], not the 1 under [Other].
    EXPECT_TRUE(AllowLogging(7, LOG_MODE_IMAGE | LOG_MODE_TEXT));
    OVLog::m_instance.SetDirectory("");
    EXPECT_FALSE(AllowLogging(7, LOG_MODE_IMAGE));
    EXPECT_FALSE(InitLog(folder / "missing.ini"));
}

}  // namespace
}  // namespace orvane
