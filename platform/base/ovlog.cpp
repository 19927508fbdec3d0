/*
 * Collects log lines in memory and appends them to a text file in the configured directory, or
 * writes them to stderr if none is set. The Write methods ask AllowLogging first, then format the
 * text and hand it to WriteLine, which buffers it under mMutex. Level, mode and the directory flag
 * are atomics, so a disabled message costs neither a lock nor formatting. Directory layers affect
 * image paths, not the place of the text log.
 */
#include "platform/base/ovlog.h"

#include <cctype>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace orvane {
namespace {

constexpr size_t kBufferSize = 64 << 10;
constexpr char kTextLogName[] = "OrvaneLog.txt";

std::string Format(const char* format, va_list arguments) {
    // The first pass only measures the text and uses up its argument list, so it works on a copy.
    va_list copy;
    va_copy(copy, arguments);
    const int length = std::vsnprintf(nullptr, 0, format, copy);
    va_end(copy);
    if (length <= 0) return {};
    // Leaves room for the terminating zero that vsnprintf writes; pop_back then removes it.
    std::string text(static_cast<size_t>(length) + 1, '\0');
    std::vsnprintf(text.data(), text.size(), format, arguments);
    text.pop_back();
    return text;
}

// One path component, whatever the text holds: it may come from a file name or a template.
std::string MakePathComponent(std::string name) {
    // These two names would refer to directories, so ".." becomes "__". Below, separators turn
    // "a/b" into "a_b".
    if (name == "." || name == "..") return std::string(name.size(), '_');
    for (char& c : name) {
        if (c == '/' || c == '\\' || c == ':' || std::iscntrl(static_cast<unsigned char>(c))) c = '_';
    }
    return name;
}

std::string Trimmed(const std::string& text) {
    // Carriage returns count as blanks, so files with Windows line ends read the same.
    const size_t first = text.find_first_not_of(" \t\r");
    return first == std::string::npos ? "" : text.substr(first, text.find_last_not_of(" \t\r") - first + 1);
}

}  // namespace

OVLog OVLog::m_instance;

// Writes whatever is still buffered when the instance goes away.
OVLog::~OVLog() { Flush(); }

void OVLog::SetLevel(int level) noexcept { mLevel.store(level, std::memory_order_relaxed); }
void OVLog::SetMode(int mode) noexcept { mMode.store(mode, std::memory_order_relaxed); }
int OVLog::GetLevel() const noexcept { return mLevel.load(std::memory_order_relaxed); }
int OVLog::GetMode() const noexcept { return mMode.load(std::memory_order_relaxed); }

void OVLog::WriteTextLog(int level, const char* format, ...) {
    if (!AllowLogging(level, LOG_MODE_TEXT)) return;
    va_list arguments;
    va_start(arguments, format);
    WriteLine(Format(format, arguments));
    va_end(arguments);
}

void OVLog::WriteFuncStartLog(int level, const char* format, ...) {
    if (!AllowLogging(level, LOG_MODE_TEXT)) return;
    va_list arguments;
    va_start(arguments, format);
    WriteLine("Start " + Format(format, arguments));
    va_end(arguments);
}

void OVLog::WriteFuncEndLog(int level, const char* name, std::int64_t milliseconds) {
    if (!AllowLogging(level, LOG_MODE_TEXT)) return;
    WriteLine("End " + std::string(name) + " " + std::to_string(milliseconds) + " ms");
}

void OVLog::WriteLine(const std::string& line) {
    std::lock_guard lock(mMutex);
    mBuffer += line;
    mBuffer += '\n';
    // Checked after appending, so the buffer can exceed the limit by part of a line but no line is
    // split.
    if (mBuffer.size() >= kBufferSize) Flush();
}

// A failed write is dropped: the log never stops the work.
void OVLog::Flush() {
    // Takes no lock itself: WriteLine, OutputCacheLog and SetDirectory already hold mMutex when
    // they call it.
    if (mBuffer.empty()) return;
    if (mDirectory.empty()) {
        std::fwrite(mBuffer.data(), 1, mBuffer.size(), stderr);
    } else {
        std::error_code ignored;
        std::filesystem::create_directories(mDirectory, ignored);
        std::ofstream(mDirectory + "/" + kTextLogName, std::ios::app | std::ios::binary) << mBuffer;
    }
    mBuffer.clear();
}

void OVLog::OutputCacheLog() {
    std::lock_guard lock(mMutex);
    Flush();
}

void OVLog::SetDirectory(const std::string& directory) {
    std::lock_guard lock(mMutex);
    // Lines buffered so far belong to the old directory, so they are written before it changes.
    Flush();
    mDirectory = directory;
    // A copy of the directory's state that AllowLogging can read without the lock.
    mHasDirectory.store(!directory.empty(), std::memory_order_relaxed);
}

void OVLog::AddDirLayer(const std::string& name) {
    std::lock_guard lock(mMutex);
    mLayers.push_back(MakePathComponent(name));
}

void OVLog::PopDirLayer() {
    std::lock_guard lock(mMutex);
    if (!mLayers.empty()) mLayers.pop_back();
}

std::string OVLog::GetDirectory() const {
    std::lock_guard lock(mMutex);
    std::string directory = mDirectory;
    for (const std::string& layer : mLayers) directory += "/" + layer;
    return directory;
}

std::string OVLog::MakeImagePath(const char* nameFormat, ...) {
    va_list arguments;
    va_start(arguments, nameFormat);
    const std::string name = MakePathComponent(Format(nameFormat, arguments));
    va_end(arguments);
    // GetDirectory locks and returns a copy, so the directories are created without holding the
    // mutex.
    const std::string directory = GetDirectory();
    std::error_code ignored;
    std::filesystem::create_directories(directory, ignored);
    return directory + "/" + name;
}

bool AllowLogging(int level, int mode) noexcept {
    const OVLog& log = OVLog::m_instance;
    // A message passes if its level is not above the configured one and every bit of its mode is
    // set.
    if (log.GetLevel() < level || (log.GetMode() & mode) != mode) return false;
    // Images have no fallback like stderr, so they also need a directory.
    return !(mode & LOG_MODE_IMAGE) || log.mHasDirectory.load(std::memory_order_relaxed);
}

bool InitLog(const std::string& iniPath) {
    std::ifstream file(iniPath);
    if (!file) return false;
    bool isInSection = false;
    for (std::string line; std::getline(file, line);) {
        line = Trimmed(line);
        // Any other section header ends the [Log] section, so its keys are ignored.
        if (!line.empty() && line[0] == '[') isInSection = line == "[Log]";
        const size_t equals = line.find('=');
        if (!isInSection || equals == std::string::npos) continue;
        const std::string key = Trimmed(line.substr(0, equals)), value = Trimmed(line.substr(equals + 1));
        // Text that is not a number counts as 0.
        if (key == "Level") OVLog::m_instance.SetLevel(std::atoi(value.c_str()));
        if (key == "Mode") OVLog::m_instance.SetMode(std::atoi(value.c_str()));
        if (key == "Directory") {
            // A relative directory is taken from the folder of the ini file, not the working
            // directory; an absolute one replaces it.
            OVLog::m_instance.SetDirectory((std::filesystem::path(iniPath).parent_path() / value).string());
        }
    }
    return true;
}

}  // namespace orvane
