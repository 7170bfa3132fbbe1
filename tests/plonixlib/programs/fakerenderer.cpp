// A stand-in for a renderer. It runs a script, which comes from the first of these that exists:
//
//   - the argument after "--script"
//   - the variable FAKE_RENDERER_SCRIPT
//   - the file that the variable FAKE_RENDERER_FILE names
//   - the file PROGRAM.script, where PROGRAM is the path it was started as (e.g. a symbolic link)
//
// Commands are separated by ';' or newlines. TEXT and COMMAND extend to the end of the command.
// Other operands are words, which may be in double quotes. After the last command it exits with 0.
//
//   out TEXT, err TEXT         print a line to standard output or standard error
//   raw TEXT                   print without a line ending; decodes \n, \r and \0
//   wide TEXT                  print a line in 16-bit characters
//   flood COUNT TEXT           print TEXT, decoded like raw, COUNT times
//   close                      close standard output and standard error
//   write PATH [SIZE]          create a file of SIZE bytes (1000) and its directories
//   append PATH TEXT           append a line to a file
//   journal PATH [TEXT]        append "start TEXT" now, and "end TEXT" on a normal exit; TEXT
//                              defaults to the arguments
//   input PATH [LAST]          append standard input to a file, until it ends or a line is LAST
//   wait PATH                  wait until the file exists
//   sleep SECONDS, hang        wait without using the CPU
//   cpu SECONDS                use CPU time
//   memory MEGABYTES           allocate and touch memory
//   ignore-signals [COMMAND]   ignore every signal that can be ignored, and run COMMAND
//   crash, exit CODE           end by SIGSEGV, or with an exit code
//   frames FIRST LAST COMMAND  run COMMAND for each frame
//   if WORD WORD COMMAND       run COMMAND if the words are equal
//   once PATH COMMAND          run COMMAND if this process is the first to create the file
//   lock PATH COMMAND          lock the file until this process and its children have ended; run
//                              COMMAND instead if another process has locked it
//   child COMMAND              run COMMAND in a child process, without waiting for it
//
// These are replaced in a command: {1}, {2}, ... and {last} (one argument), {args} (all, without
// the script), {after:-s} (the argument after "-s"), {rest:-o=} (the rest of the argument that starts
// with "-o="), {env:NAME}, {cwd}, {nice}, {pid}, {frame} and {frame4} (four digits). Anything else
// in braces stays as it is.
//
//   journal /tmp/runs; frames {after:-s} {after:-e} write /tmp/out/image.{frame4}.exr; wait /tmp/go

#include <fcntl.h>
#include <sys/auxv.h>
#include <sys/file.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <climits>
#include <csignal>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iomanip>
#include <iostream>
#include <map>
#include <optional>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

namespace {

using std::string;
using namespace std::chrono_literals;

constexpr int k_BadScript = 99;

std::vector<string> s_Arguments;
std::vector<std::pair<string, string>> s_LinesAtExit; // a path and a line
std::vector<string> s_Memory;
long s_Frame = 0;

string Variable(const string& name)
{
    const char* value = getenv(name.c_str());
    return value ? value : "";
}

string ArgumentAfter(const string& name)
{
    const auto found = std::ranges::find(s_Arguments, name);
    return s_Arguments.end() - found >= 2 ? found[1] : "";
}

string RestOfArgument(const string& prefix)
{
    const auto found = std::ranges::find_if(
        s_Arguments, [&](const string& argument) { return argument.starts_with(prefix); });
    return found == s_Arguments.end() ? "" : found->substr(prefix.size());
}

string AllArguments()
{
    string joined;
    for (const string& argument : s_Arguments)
        joined += (joined.empty() ? "" : " ") + argument;
    return joined;
}

std::optional<string> Placeholder(const string& name)
{
    if (name.starts_with("env:"))
        return Variable(name.substr(4));
    if (name.starts_with("after:"))
        return ArgumentAfter(name.substr(6));
    if (name.starts_with("rest:"))
        return RestOfArgument(name.substr(5));
    if (!name.empty() && name.find_first_not_of("0123456789") == string::npos) {
        const size_t index = std::stoul(name) - 1;
        return index < s_Arguments.size() ? s_Arguments[index] : "";
    }

    char padded[32];
    snprintf(padded, sizeof padded, "%04ld", s_Frame);
    const std::map<string, string> values = {
        {"args", AllArguments()},
        {"last", s_Arguments.empty() ? "" : s_Arguments.back()},
        {"cwd", std::filesystem::current_path()},
        {"nice", std::to_string(getpriority(PRIO_PROCESS, 0))},
        {"pid", std::to_string(getpid())},
        {"frame", std::to_string(s_Frame)},
        {"frame4", padded},
    };
    const auto found = values.find(name);
    return found == values.end() ? std::nullopt : std::optional(found->second);
}

string Expand(string text)
{
    for (size_t open = 0; (open = text.find('{', open)) != string::npos;) {
        const size_t close = text.find('}', open);
        if (close == string::npos)
            break;
        const auto value = Placeholder(text.substr(open + 1, close - open - 1));
        if (value)
            text.replace(open, close + 1 - open, *value);
        open += value ? value->size() : 1;
    }
    return text;
}

string Decode(string text)
{
    for (const auto& [escape, byte] : {std::pair("\\n", '\n'), {"\\r", '\r'}, {"\\0", '\0'}}) {
        for (size_t at = 0; (at = text.find(escape, at)) != string::npos;)
            text.replace(at, 2, 1, byte);
    }
    return text;
}

/// The words of one command.
class Operands {
public:
    explicit Operands(const string& command) : m_In(command) {}

    string Word()
    {
        string word;
        m_In >> std::quoted(word, '"', '\0');
        return Expand(word);
    }
    double Number(double fallback = 0)
    {
        const string word = Word();
        return word.empty() ? fallback : std::stod(word);
    }
    string Command()
    {
        string rest;
        m_In.ignore(1);
        std::getline(m_In, rest);
        return rest;
    }
    string Text() { return Expand(Command()); }

private:
    std::istringstream m_In;
};

void Put(int descriptor, std::string_view bytes)
{
    while (!bytes.empty()) {
        const ssize_t written = write(descriptor, bytes.data(), bytes.size());
        if (written < 0)
            _exit(k_BadScript);
        bytes.remove_prefix(written);
    }
}

/// Uses a single write, so that several renderers can share the file.
void Append(const string& path, const string& line)
{
    const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND, 0644);
    Put(file, line + '\n');
    close(file);
}

[[noreturn]] void Exit(int code)
{
    for (const auto& [path, line] : s_LinesAtExit)
        Append(path, line);
    _exit(code);
}

void Run(const string& command);

void PrintWide(Operands& in)
{
    string bytes;
    for (char c : in.Text() + "\r\n")
        bytes += {c, '\0'};
    Put(STDOUT_FILENO, bytes);
}

/// Each write is atomic, because a reader takes a pause in the middle of a line for its end.
void Flood(Operands& in)
{
    auto left = static_cast<size_t>(in.Number());
    const string text = Decode(in.Text());
    const size_t perWrite = PIPE_BUF / std::clamp<size_t>(text.size(), 1, PIPE_BUF);
    string block;
    for (size_t i = 0; i < perWrite; ++i)
        block += text;
    for (size_t count; (count = std::min(left, perWrite)) > 0; left -= count)
        Put(STDOUT_FILENO, {block.data(), count * text.size()});
}

void CloseOutput(Operands&)
{
    const int null = open("/dev/null", O_WRONLY);
    dup2(null, STDOUT_FILENO);
    dup2(null, STDERR_FILENO);
}

void WriteFile(Operands& in)
{
    const std::filesystem::path path = std::filesystem::absolute(in.Word());
    std::filesystem::create_directories(path.parent_path());
    std::ofstream(path) << string(static_cast<size_t>(in.Number(1000)), 'x');
}

void AppendLine(Operands& in)
{
    const string path = in.Word();
    Append(path, in.Text());
}

void Journal(Operands& in)
{
    const string path = in.Word();
    string text = in.Text();
    if (text.empty())
        text = AllArguments();
    Append(path, "start " + text);
    s_LinesAtExit.emplace_back(path, "end " + text);
}

void SaveInput(Operands& in)
{
    const string path = in.Word();
    const string last = in.Text();
    for (string line; std::getline(std::cin, line);) {
        Append(path, line);
        if (!last.empty() && (line == last || line == last + '\r'))
            return;
    }
}

void WaitForFile(Operands& in)
{
    for (const string path = in.Word(); !std::filesystem::exists(path);)
        std::this_thread::sleep_for(5ms);
}

void Sleep(Operands& in)
{
    std::this_thread::sleep_for(std::chrono::duration<double>(in.Number()));
}

void UseProcessor(Operands& in)
{
    const double end = static_cast<double>(clock()) + in.Number() * CLOCKS_PER_SEC;
    while (static_cast<double>(clock()) < end) {}
}

void UseMemory(Operands& in)
{
    s_Memory.emplace_back(static_cast<size_t>(in.Number()) << 20, 'x');
}

void IgnoreSignals(Operands& in)
{
    for (int number = 1; number < NSIG; ++number)
        signal(number, SIG_IGN);
    Run(in.Command());
}

void Crash(Operands&)
{
    prctl(PR_SET_DUMPABLE, 0);
    signal(SIGSEGV, SIG_DFL);
    raise(SIGSEGV);
}

void ForEachFrame(Operands& in)
{
    const auto first = static_cast<long>(in.Number());
    const auto last = static_cast<long>(in.Number());
    const string command = in.Command();
    for (s_Frame = first; s_Frame <= last; ++s_Frame)
        Run(command);
}

void IfEqual(Operands& in)
{
    const string first = in.Word();
    if (in.Word() == first)
        Run(in.Command());
}

void Once(Operands& in)
{
    if (open(in.Word().c_str(), O_WRONLY | O_CREAT | O_EXCL, 0644) >= 0)
        Run(in.Command());
}

void Lock(Operands& in)
{
    if (flock(open(in.Word().c_str(), O_WRONLY | O_CREAT, 0644), LOCK_EX | LOCK_NB) != 0)
        Run(in.Command());
}

void InChild(Operands& in)
{
    if (fork() != 0)
        return;
    Run(in.Command());
    _exit(0);
}

const std::map<string, std::function<void(Operands&)>> k_Commands = {
    {"", [](Operands&) {}},
    {"out", [](Operands& in) { Put(STDOUT_FILENO, in.Text() + '\n'); }},
    {"err", [](Operands& in) { Put(STDERR_FILENO, in.Text() + '\n'); }},
    {"raw", [](Operands& in) { Put(STDOUT_FILENO, Decode(in.Text())); }},
    {"wide", PrintWide},
    {"flood", Flood},
    {"close", CloseOutput},
    {"write", WriteFile},
    {"append", AppendLine},
    {"journal", Journal},
    {"input", SaveInput},
    {"wait", WaitForFile},
    {"sleep", Sleep},
    {"hang", [](Operands&) { std::this_thread::sleep_for(10min); }},
    {"cpu", UseProcessor},
    {"memory", UseMemory},
    {"ignore-signals", IgnoreSignals},
    {"crash", Crash},
    {"exit", [](Operands& in) { Exit(static_cast<int>(in.Number())); }},
    {"frames", ForEachFrame},
    {"if", IfEqual},
    {"once", Once},
    {"lock", Lock},
    {"child", InChild},
};

void Run(const string& command)
{
    Operands in(command);
    const auto found = k_Commands.find(in.Word());
    if (found == k_Commands.end())
        throw std::invalid_argument("unknown command: " + command);
    found->second(in);
}

/// Removes a script that is given as an argument from the arguments.
string TakeScript()
{
    const auto option = std::ranges::find(s_Arguments, "--script");
    if (s_Arguments.end() - option >= 2) {
        const string script = option[1];
        s_Arguments.erase(option, option + 2);
        return script;
    }
    if (const string script = Variable("FAKE_RENDERER_SCRIPT"); !script.empty())
        return script;

    // Unlike argv[0], this is a path even if the program was found in PATH.
    const string program = reinterpret_cast<const char*>(getauxval(AT_EXECFN));
    const string named = Variable("FAKE_RENDERER_FILE");
    std::ostringstream contents;
    contents << std::ifstream(named.empty() ? program + ".script" : named).rdbuf();
    return contents.str();
}

}

int main(int argc, char** argv)
{
    s_Arguments.assign(argv + 1, argv + argc);
    string script = TakeScript();
    std::ranges::replace(script, ';', '\n');

    try {
        std::istringstream commands(script);
        for (string command; std::getline(commands, command);)
            Run(command);
    } catch (const std::exception& e) {
        std::cerr << "fakerenderer: " << e.what() << '\n';
        Exit(k_BadScript);
    }
    Exit(0);
}
