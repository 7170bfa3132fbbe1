#include "views/viewfilter.h"

#include <algorithm>
#include <cctype>

#include <plonix/appqueries.h>
#include <plonix/enginenames.h>
#include <plonix/failures.h>
#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/jobnames.h>
#include <plonix/product.h>
#include <wx/stringtotime.h>
#include <wx/wxpstring.h>
#include <zelk/time.h>

#include "farm/engineinfo.h"
#include "farm/jobinfo.h"
#include "farm/pools.h"
#include "farm/worklist.h"

namespace plonix {

namespace {

constexpr std::string_view k_OperatorCharacters = ":=<>";

}

ViewFilter::Limit::Limit(const String& value)
    : text(value),
      integer(value.Int64()),
      count(value.Uint64()),
      real(value.Float64()),
      time(StringToTime(value, TimeOfDay::Today))
{
}

/// Splits the line into words and operators. A word that is followed by an operator names a value of
/// the record; the others are what the value is compared with.
class ViewFilter::Parser {
public:
    explicit Parser(const String& text)
    {
        for (const char c : text)
            Read(c);
        EndToken();
        EndWord();
    }

    vector<Element> TakeElements() { return std::move(m_Elements); }

private:
    void Read(char c)
    {
        const bool isOperator = k_OperatorCharacters.find(c) != std::string_view::npos;
        const bool isBlank = std::isspace(static_cast<unsigned char>(c));

        if (m_Escaped) {
            m_Escaped = false;
            // Other characters keep the backslash: it makes "!" and "-" ordinary.
            if (c != '\\' && !isOperator && !isBlank)
                Append('\\');
            Append(c);
        } else if (c == '\\') {
            m_Escaped = true;
        } else if (c == '"') {
            m_Quoted = !m_Quoted;
            if (!m_Quoted || m_InOperator)
                EndToken();
            m_Literal = m_Quoted && m_Token.Empty() && IsBehindOperator();
        } else if (isBlank && !m_Quoted) {
            EndToken();
        } else if (isOperator && !m_Literal) {
            if (!m_InOperator)
                EndToken();
            m_InOperator = true;
            m_Token += c;
        } else {
            Append(c);
        }
    }

    void Append(char c)
    {
        if (m_InOperator)
            EndToken();
        m_Token += c;
    }

    void EndToken()
    {
        if (m_InOperator) {
            m_Elements.push_back(
                {.name = std::exchange(m_Word, {}), .comparison = ToOperator(m_Token)});
        } else if (!m_Token.Empty()) {
            EndWord();
            m_Word = m_Token;
        }
        m_Token.Clear();
        m_InOperator = false;
    }

    bool IsBehindOperator() const
    {
        return m_Word.Empty() && !m_Elements.empty() && m_Elements.back().words.empty();
    }

    /// The pending word was not followed by an operator, so it is a value.
    void EndWord()
    {
        if (m_Word.Empty())
            return;
        if (m_Elements.empty())
            m_Elements.emplace_back();

        Element& element = m_Elements.back();
        if (!element.limit)
            element.limit.emplace(m_Word);

        Word word{std::exchange(m_Word, {})};
        if (word.text.StartsWith("\\!") || word.text.StartsWith("\\-")) {
            word.text.Erase(0, 1);
        } else if (word.text.StartsWithOneOf("!-")) {
            word.text.Erase(0, 1);
            word.excluded = true;
        }
        element.words.push_back(std::move(word));
    }

    static Operator ToOperator(const String& token)
    {
        if (token == "<")
            return Operator::Less;
        if (token == "<=" || token == "=<")
            return Operator::AtMost;
        if (token == ">")
            return Operator::Greater;
        if (token == ">=" || token == "=>")
            return Operator::AtLeast;
        return Operator::Contains;
    }

    vector<Element> m_Elements;
    String m_Word;
    String m_Token;
    bool m_InOperator = false;
    bool m_Quoted = false;
    bool m_Literal = false; ///< Between quotes in which operators are ordinary characters.
    bool m_Escaped = false;
};

ViewFilter::ViewFilter(const String& text, Type type)
    : m_Text(text),
      m_Type(type),
      m_Elements(Parser(text).TakeElements())
{
}

std::optional<String> ViewFilter::GetOnlyCreator() const
{
    if (m_Elements.size() != 1)
        return {};
    const Element& element = m_Elements.front();
    if (!(element.name %= p_Creator) || element.comparison != Operator::Contains
        || element.words.size() != 1 || element.words.front().excluded)
        return {};
    return element.words.front().text;
}

bool ViewFilter::Passes(const EngineInfo& engine) const
{
    if (m_Type != EnginesByWork)
        return EnginePasses(engine);
    if (m_Elements.empty())
        return true;

    return std::ranges::any_of(
        WorkList::GetAllWorkForEngine(engine.ID()),
        [this](const WorkList::Work& work) { return JobPasses(*work->work); });
}

bool ViewFilter::Passes(const JobInfo& job) const
{
    return JobPasses(*job.GetJob());
}

bool ViewFilter::Passes(const WorkInfo& work) const
{
    return m_Type == WorkByEngine ? EnginePasses(*work.engine) : JobPasses(*work.work);
}

bool ViewFilter::JobPasses(const Job& job) const
{
    return std::ranges::all_of(m_Elements, [&job](const Element& element) {
        return element.name.Empty() ? JobNamePasses(job, element) : JobValuePasses(job, element);
    });
}

bool ViewFilter::JobNamePasses(const Job& job, const Element& element)
{
    if (ValuePasses(job.Name(), element))
        return true;
    if (job.Parent() == UID::Null)
        return false;

    // A unit of work also passes by the name of its job.
    const std::shared_ptr<Job> parent = AppQueries::Current().GetJobByID(job.Parent());
    return !parent || ValuePasses(parent->Name(), element);
}

bool ViewFilter::JobValuePasses(const Job& job, const Element& element)
{
    if (!element.limit)
        return true;

    String value;
    if (!job.GetParameter(element.name, value))
        value = job.ID().ToString();

    const std::shared_ptr<const Product> product = JobFactory::GetProduct(job.Type());
    if ((element.name %= p_Type) && product)
        value = product->Name();

    if (element.comparison != Operator::Contains) {
        const std::shared_ptr<const Parameter> parameter =
            product ? product->GetParam(element.name) : nullptr;
        return Satisfies(CompareJobValue(parameter.get(), value, element), element.comparison);
    }
    if (element.name %= p_Status)
        value += " " + job.StatusAsString();
    return (element.name %= p_Pool) ? PoolPasses(value, element) : WordsPass(value, element);
}

bool ViewFilter::EnginePasses(const Engine& engine) const
{
    return std::ranges::all_of(m_Elements, [&engine](const Element& element) {
        if ((element.name %= p_Pool) && element.limit) {
            return std::ranges::any_of(engine.GetAllPools(), [&element](const UID& pool) {
                return PoolPasses(pool.ToString(), element);
            });
        }
        return ValuePasses(engine.Get(element.name.Empty() ? p_Name : element.name.c_str()),
                           element);
    });
}

bool ViewFilter::ValuePasses(const String& value, const Element& element)
{
    if (!element.limit)
        return true;
    if (element.comparison == Operator::Contains)
        return WordsPass(value, element);
    return Satisfies(value.CompareNoCase(element.limit->text) <=> 0, element.comparison);
}

bool ViewFilter::WordsPass(const String& text, const Element& element)
{
    return std::ranges::all_of(element.words, [&text](const Word& word) {
        return ContainsNoCase(text, word.text) != word.excluded;
    });
}

bool ViewFilter::PoolPasses(const String& pool, const Element& element)
{
    return WordsPass(GetPoolName(UID(pool, false)), element);
}

bool ViewFilter::Satisfies(std::partial_ordering order, Operator comparison)
{
    switch (comparison) {
    case Operator::Less: return order < 0;
    case Operator::AtMost: return order <= 0;
    case Operator::Greater: return order > 0;
    case Operator::AtLeast: return order >= 0;
    case Operator::Contains: break;
    }
    return false;
}

/// How the values that every job has are compared, if the product does not define them as numbers.
struct ViewFilter::Comparison {
    const char* name;
    std::partial_ordering (*compare)(const String& value, const Limit& limit);

    static std::partial_ordering Integers(const String& value, const Limit& limit)
    {
        return value.Int64() <=> limit.integer;
    }
    static std::partial_ordering Reals(const String& value, const Limit& limit)
    {
        return value.Float64() <=> limit.real;
    }
    static std::partial_ordering Times(const String& value, const Limit& limit)
    {
        if (!limit.time)
            return std::partial_ordering::greater;
        // What has not happened is neither before nor after a date.
        const Time time(value.Int64());
        return time ? time.ToTimeT() <=> limit.time->ToTimeT() : std::partial_ordering::unordered;
    }
    /// The value is the ID of the job.
    static std::partial_ordering FailureCounts(const String& value, const Limit& limit)
    {
        const Failures::FailureItem failures = Failures::JobFailureCounts(UID(value, false));
        return failures.failures + failures.resetFailures <=> limit.count;
    }
    static std::partial_ordering Pools(const String& value, const Limit& limit)
    {
        return GetPoolName(UID(value, false)).CompareNoCase(limit.text) <=> 0;
    }
    static std::partial_ordering Jobs(const String& value, const Limit& limit)
    {
        const std::shared_ptr<Job> job = AppQueries::Current().GetJobByID(UID(value, false));
        return (job ? job->Name().CompareNoCase(limit.text) : limit.text.Empty() ? 0 : 1) <=> 0;
    }
};

std::partial_ordering ViewFilter::CompareJobValue(const Parameter* parameter, const String& value,
                                                  const Element& element)
{
    static constexpr Comparison k_Comparisons[] = {
        {p_CPUs, Comparison::Integers},
        {p_Created, Comparison::Times},
        {p_DispatchCPUs, Comparison::Integers},
        {p_FailureLimit, Comparison::Integers},
        {"Failures", Comparison::FailureCounts},
        {p_FinishDisposition, Comparison::Integers},
        {p_FinishedTime, Comparison::Times},
        {p_GPUs, Comparison::Integers},
        {p_OvertimeKill, Comparison::Reals},
        {p_PercentDone, Comparison::Reals},
        {p_Pool, Comparison::Pools},
        {p_Priority, Comparison::Integers},
        {p_PriorityBoost, Comparison::Integers},
        {p_RAM, Comparison::Integers},
        {p_StaggerCount, Comparison::Integers},
        {p_StaggerMode, Comparison::Integers},
        {p_StaggerStart, Comparison::Reals},
        {p_StartAfter, Comparison::Times},
        {p_Status, Comparison::Integers},
        {p_UsageLimit, Comparison::Integers},
        {p_WaitForJobID, Comparison::Jobs},
    };

    const Limit& limit = *element.limit;
    switch (parameter ? parameter->GetType() : Parameter::Text) {
    case Parameter::Int: return value.Int64() <=> limit.integer;
    case Parameter::Uint: return value.Uint64() <=> limit.count;
    case Parameter::Float: return value.Float64() <=> limit.real;
    default: break;
    }
    const auto* const found = std::ranges::find_if(
        k_Comparisons, [&element](const Comparison& row) { return element.name %= row.name; });
    return found == std::end(k_Comparisons) ? value.CompareNoCase(limit.text) <=> 0
                                            : found->compare(value, limit);
}

}
