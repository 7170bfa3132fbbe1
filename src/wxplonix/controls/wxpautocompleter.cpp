#include <wx/wxpautocompleter.h>

#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/product.h>
#include <wx/wxpstring.h>
#include <zelk/platform.h>

namespace plonix {
namespace {

constexpr const char* k_Delimiters = " ().:|";

class ChoiceCollector {
public:
    void Add(const String& word)
    {
        if (word.Length() > 2)
            m_Choices.insert(word);
    }

    template <class Range>
    void AddAll(const Range& words)
    {
        for (const String& word : words)
            Add(word);
    }

    void AddProduct(const Product& product)
    {
        Add(product.Name());
        AddAll(product.GetAliases());
        for (size_t i = 0; i < product.GetParamCount(); i++) {
            const auto parameter = product.GetParam(i);
            Add(parameter->GetName());
            for (size_t choice = 0; choice < parameter->GetChoicesCount(); choice++)
                Add(parameter->GetChoice(choice));
        }
        for (size_t i = 0; i < product.GetCommandCount(); i++)
            Add(product.GetCommand(i)->GetName());
    }

    AutoCompleteChoices Take() { return std::move(m_Choices); }

private:
    AutoCompleteChoices m_Choices;
};

AutoCompleteChoices CollectChoices()
{
    ChoiceCollector choices;
    for (const char* keyword : {k_Yes, k_No, k_True, k_False, k_On, k_Off})
        choices.Add(keyword);
    choices.AddAll(Job::CommonParameterNames());
    choices.AddAll(Job::ParameterCommandNames());
    for (const UID& type : JobFactory::ListProducts()) {
        if (const auto product = JobFactory::GetProduct(type))
            choices.AddProduct(*product);
    }
    for (const auto& [name, value] : Platform::GetLiveEnv())
        choices.Add(name);
    return choices.Take();
}

}

const AutoCompleteChoices& GetAutoCompleteChoices()
{
    static const auto& choices = *new AutoCompleteChoices(CollectChoices());
    return choices;
}

bool wxpAutoCompleter::Start(const wxString& prefix)
{
    const size_t delimiter = prefix.find_last_of(k_Delimiters);
    const size_t wordStart = delimiter == wxString::npos ? 0 : delimiter + 1;
    m_Lead = prefix.Left(wordStart);
    m_Typed = FromWx(prefix.Mid(wordStart));
    m_Word = String(m_Typed).MakeUpper();
    if (m_Word.Empty())
        return false;
    m_Current = GetAutoCompleteChoices().lower_bound(m_Word);
    return true;
}

wxString wxpAutoCompleter::GetNext()
{
    // The first word that does not match ends the completions, because the words are sorted.
    while (m_Current != GetAutoCompleteChoices().end()
           && String(*m_Current).MakeUpper().StartsWith(m_Word)) {
        const String& choice = *m_Current++;
        // A list with the complete word would stay open and keep Enter from the dialog.
        if (choice != m_Typed)
            return m_Lead + ToWx(choice);
    }
    return wxString();
}

}
