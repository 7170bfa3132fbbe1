#pragma once

#include <functional>

#include <plonix/product.h>
#include <wx/wxppanel.h>

class wxSizer;

namespace plonix {

class wxpCheckBox;
class wxpCheckListBox;
class wxpChoice;
class wxpListBox;
class wxpListCtrl;
class wxpTextCtrl;

// The three pages of the product editor. Each one is filled from an item, or cleared, and stores in
// it only what the user has changed since. What the pages ask for happens in the editor.

enum class MoveTo { Previous, First, Next, Last };

class ProductPage : public wxpPanel {
public:
    struct Actions {
        std::function<void()> configureParameters;
        std::function<void()> configureCommands;
        std::function<void()> changeClass;
        std::function<void(const wxString& name)> rename;
    };

    ProductPage(wxWindow* parent, const Actions& actions);

    void Fill(const Product* product);
    void Store(Product& product);
    /// For a product that replaces the shown one: stores all values of the page in it.
    void StoreAll(Product& product);
    String GetClass() const;

private:
    struct Content {
        int queue = 0;
        String name;
        String shortHelp;
        String longHelp;
        Product::Aliases aliases{};
        Product::AutoDetectStrings rules{};

        bool operator==(const Content&) const = default;
    };

    wxSizer* CreateAliases();
    wxSizer* CreateRules();
    Content Read();
    void ShowRule(int rule);
    void KeepRule();

    wxpChoice* m_Class;
    wxpChoice* m_Queue;
    wxpTextCtrl* m_ID;
    wxpTextCtrl* m_Name;
    wxpTextCtrl* m_ShortHelp;
    wxpTextCtrl* m_LongHelp;
    wxpListBox* m_Aliases;
    wxpListBox* m_RuleNames;
    wxpListCtrl* m_Updates;

    vector<OptionMap> m_Rules; // for each row of m_RuleNames
    int m_Rule = -1; // the row whose updates are shown
    Content m_Shown;
    bool m_HasProduct = false;
};

class ParameterPage : public wxpPanel {
public:
    struct Actions {
        std::function<void()> configureParameters;
        std::function<void(MoveTo)> move;
        std::function<void(const wxString& name)> rename;
    };

    ParameterPage(wxWindow* parent, const Actions& actions);

    void Fill(const Parameter* parameter);
    void Store(MutableParameterInfo parameter);

private:
    struct Content {
        int type = 0;
        int flags = 0;
        OptionMap settings{};
        Parameter::Choices choices{};

        bool operator==(const Content&) const = default;
    };

    wxSizer* CreateTable(wxpListCtrl*& list, const char* first, const char* second,
                         const char* newFirst, const char* newSecond, const char* widths);
    Content Read() const;
    void SendName() const;

    const std::function<void(const wxString& name)> m_Rename;
    wxpChoice* m_Type;
    wxpCheckListBox* m_Flags;
    wxpListCtrl* m_Settings;
    wxpListCtrl* m_Choices;
    Content m_Shown;
    bool m_HasParameter = false;
};

class CommandPage : public wxpPanel {
public:
    struct Actions {
        std::function<void(MoveTo)> move;
        std::function<void(const wxString& name)> rename;
    };

    CommandPage(wxWindow* parent, const Actions& actions);

    void Fill(const Command* command);
    void Store(Command& command) const;

private:
    static constexpr size_t k_FlagCount = 4;

    wxpTextCtrl* m_Name;
    wxpTextCtrl* m_Help;
    wxpTextCtrl* m_Restriction;
    wxpCheckBox* m_Flags[k_FlagCount];
    wxpChoice* m_Itemizer;
    bool m_HasCommand = false;
};

}
