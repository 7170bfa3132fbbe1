#pragma once

#include <compare>
#include <memory>
#include <optional>

#include <zelk/time.h>

namespace plonix {
using namespace zelk;

class Engine;
class EngineInfo;
class Job;
class JobInfo;
class Parameter;
class Product;
struct WorkInfo;

/// A line of conditions that decides which engines, jobs and units of work a view shows.
///
///     foo !bar         the name contains "foo" but not "bar"
///     creator: foo     the value "Creator" contains "foo"
///     priority >= 75
///
/// Double quotes take away the special meaning of blanks, and a backslash also that of operators. Quotes
/// around a value behind an operator do both: created > "2026/12/01 10:00"
class ViewFilter {
public:
    /// What the filter is applied to. The numbers are stored in the options.
    enum Type { AllByParameter, EnginesByWork, WorkByEngine };

    ViewFilter() = default;
    explicit ViewFilter(const String& text, Type type = AllByParameter);

    const String& Text() const { return m_Text; }
    Type GetType() const { return m_Type; }
    /// Returns the name if the only condition is "creator: name".
    std::optional<String> GetOnlyCreator() const;

    // For the GUI thread only

    bool Passes(const EngineInfo& engine) const;
    bool Passes(const JobInfo& job) const;
    bool Passes(const WorkInfo& work) const;

private:
    enum class Operator { Contains, Less, AtMost, Greater, AtLeast };

    struct Word {
        String text;
        bool excluded = false;
    };

    /// A value to compare with. It is parsed in every way beforehand, because that takes longer than
    /// the comparison.
    struct Limit {
        explicit Limit(const String& value);

        String text;
        int64 integer;
        uint64 count;
        double real;
        std::optional<Time> time;
    };

    struct Element {
        String name; ///< Empty for the name of the record.
        Operator comparison = Operator::Contains;
        vector<Word> words{};
        std::optional<Limit> limit{};
    };

    class Parser;
    struct Comparison;

    bool JobPasses(const Job& job) const;
    bool EnginePasses(const Engine& engine) const;
    static bool JobNamePasses(const Job& job, const Element& element);
    static bool JobValuePasses(const Job& job, const Element& element);
    static bool ValuePasses(const String& value, const Element& element);
    static bool WordsPass(const String& text, const Element& element);
    static bool PoolPasses(const String& pool, const Element& element);
    static bool Satisfies(std::partial_ordering order, Operator comparison);
    static std::partial_ordering CompareJobValue(const Parameter* parameter, const String& value,
                                                 const Element& element);

    String m_Text;
    Type m_Type = AllByParameter;
    vector<Element> m_Elements;
};

}
