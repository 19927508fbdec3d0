#include "testing/program_run.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>

extern char** environ;

namespace orvane::testing {
namespace {

std::string TakeContent(int file) {
    std::string content;
    std::array<char, 65536> block;
    lseek(file, 0, SEEK_SET);
    for (ssize_t count; (count = read(file, block.data(), block.size())) > 0;) content.append(block.data(), count);
    close(file);
    return content;
}

}  // namespace

ProgramOutput RunProgram(const std::string& program, const std::vector<std::string>& words) {
    std::vector<char*> arguments{const_cast<char*>(program.c_str())};
    for (const std::string& word : words) arguments.push_back(const_cast<char*>(word.c_str()));
    arguments.push_back(nullptr);

    // Files in memory instead of pipes: neither side can block on the other.
    const int output = memfd_create("output", MFD_CLOEXEC);
    const int messages = memfd_create("messages", MFD_CLOEXEC);
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, output, STDOUT_FILENO);
    posix_spawn_file_actions_adddup2(&actions, messages, STDERR_FILENO);

    pid_t process = 0;
    int status = -1;
    const bool started = posix_spawnp(&process, program.c_str(), &actions, nullptr, arguments.data(), environ) == 0;
    posix_spawn_file_actions_destroy(&actions);
    if (started) waitpid(process, &status, 0);

    ProgramOutput result;
    result.output = TakeContent(output);
    result.messages = started ? TakeContent(messages) : program + " can't be started";
    if (started && WIFEXITED(status)) result.exitCode = WEXITSTATUS(status);
    return result;
}

}  // namespace orvane::testing
