// The way of an invocation through the program: its arguments become one command record, one
// function runs the command, and the outcome becomes the exit status. A new command is one more
// overload in command_line.cc.
#pragma once

#include <span>

#include "cli/command.h"

namespace korvel::cli {

// `arguments` are those of main, the program's path first. Returns the exit status: 0 for success,
// 1 for a command that failed, 2 for arguments that make no command.
int run_command_line(std::span<const char* const> arguments);

// Runs one command; a failure is reported on standard error.
int run_command(const Command& command);

}  // namespace korvel::cli
