#include "jobs/namecommands.h"

#include <zelk/format.h>
#include <zelk/log.h>

#include <plonix/job.h>
#include <plonix/parameter.h>

#include "jobs/expansion.h"

namespace plonix {
namespace {

using ParameterCommandTable = map<std::string_view, ParameterCommandHandler, String::ciless>;

const ParameterCommandTable& ParameterCommands()
{
    static const ParameterCommandTable& table = *[] {
        auto commands = std::make_unique<ParameterCommandTable>();
        for (const auto rows : {StringNameCommands(), ArithmeticNameCommands()}) {
            for (const NameCommand& row : rows)
                commands->emplace(row.name, row.handler);
        }
        return commands.release();
    }();
    return table;
}

/// Returns the position of the next '.' that is neither quoted nor inside a nested reference, or
/// the length of the chain.
size_t FindCommandEnd(std::string_view chain, size_t start)
{
    int depth = 0;
    bool quoted = false;
    for (size_t i = start; i < chain.size(); ++i) {
        const char c = chain[i];
        if (depth == 0 && c == '.' && !quoted)
            return i;

        if (depth == 0 && c == '"')
            quoted = !quoted;
        else if (c == '(' && i > 0 && chain[i - 1] == '$')
            ++depth;
        else if (c == ')')
            --depth;
    }
    return chain.size();
}

/// A value on its way through a chain of commands.
class CommandPipeline {
public:
    CommandPipeline(const String& value, const Job* job, std::shared_ptr<const Parameter> parameter)
        : m_Value(value),
          m_Job(job),
          m_Parameter(std::move(parameter))
    {
    }

    void Apply(const String& command)
    {
        String result = Evaluate(command);
        Expansion::CheckSize(result.Length());
        if (WouldLog(LogLevel::Debug)) {
            LogDebug("Parameter command '" + Expansion::Loggable(command) + "' updated value '"
                     + Expansion::Loggable(m_Value) + "' to '" + Expansion::Loggable(result) + "'");
        }
        m_Value = std::move(result);
    }

    String TakeValue() { return std::move(m_Value); }

private:
    String Evaluate(const String& command)
    {
        const int colon = command.Find(':');
        const String name = command.LeftFirst(":");
        const Path argument = colon < 0 ? Path() : Path(command.Mid(colon + 1)).Dequote();

        // Searching the value for the argument is quadratic at worst.
        const uint64 valueSize = m_Value.Length();
        Expansion::Charge(valueSize + argument.Length() * (32 + valueSize / 64));

        const auto entry = ParameterCommands().find(name);
        if (entry != ParameterCommands().end())
            return entry->second({m_Value, argument, colon >= 0, m_Job, m_Parameter.get()});
        return EvaluateByKind(name);
    }

    String EvaluateByKind(const String& name)
    {
        switch (m_Parameter ? m_Parameter->GetType() : Parameter::Text) {
        case Parameter::Multi: return SelectField(name);
        case Parameter::Parameters: return SelectSubParameter(name);
        case Parameter::Choice:
            return (name %= "display") ? m_Parameter->GetDisplay(m_Value) : String(m_Value);
        default: return m_Value;
        }
    }

    String SelectField(const String& name) const
    {
        if (name %= "separator")
            return m_Parameter->Multi_GetSeparator();
        if (m_Parameter->Multi_HasField(name))
            return m_Parameter->Multi_GetField(m_Value, name);
        return m_Value;
    }

    String SelectSubParameter(const String& name)
    {
        if (name %= "separator")
            return m_Parameter->SubParam_GetSeparator();
        if (name %= "internalseparator")
            return m_Parameter->SubParam_GetInternalSeparator();

        auto selected = m_Parameter->GetSubParam(name);
        if (!selected)
            return m_Value;

        String value = m_Parameter->SubParam_GetValue(m_Value, name);
        m_Parameter = std::move(selected);
        return value;
    }

    Path m_Value;
    const Job* m_Job;
    std::shared_ptr<const Parameter> m_Parameter;
};

}

String Job::ProcessParameterNameCommands(const String& value, const String& commands,
                                         const Job* job, std::shared_ptr<const Parameter> parameter)
{
    const Expansion expansion;
    Expansion::NoteValue({}, parameter.get());

    CommandPipeline pipeline(value, job, std::move(parameter));
    const std::string_view chain = commands;
    for (size_t start = 0; start < chain.size();) {
        const size_t end = FindCommandEnd(chain, start);
        const Path command = Path(chain.substr(start, end - start)).Dequote();

        // The log line repeats the whole chain for every command.
        Expansion::Charge(256 + chain.size());
        if (WouldLog(LogLevel::Debug)) {
            LogDebug("CmdGetNextCommand found '" + Expansion::Loggable(command) + "' in "
                     + SFormat("[%zu-%zu)", start, end + 1)
                     + " from: " + Expansion::Loggable(chain));
        }

        pipeline.Apply(command);
        start = end + 1;
    }
    return pipeline.TakeValue();
}

vector<String> Job::ParameterCommandNames()
{
    vector<String> names;
    for (const auto& [name, handler] : ParameterCommands()) {
        const bool isOperator = name.size() <= 2;
        if (!isOperator)
            names.push_back(name);
    }
    names.insert(names.end(), {"Separator", "InternalSeparator", "Display"});
    return names;
}

}
