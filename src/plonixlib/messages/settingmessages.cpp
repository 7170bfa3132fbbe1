#include <plonix/settingmessages.h>

#include <plonix/wire.h>

namespace plonix {

void PathTranslationsMsg::Fields(Wire& wire)
{
    int nextPosition = 0;
    TransferSequence(wire, m_Translations, [&](Path::Translation& translation) {
        int position = nextPosition++;
        // The roots travel as strings, because a reader would translate a Path.
        map<int, String> roots(translation.begin(), translation.end());
        wire(position, roots);
        if (wire.Reading())
            translation.insert(roots.begin(), roots.end());
    });
}

void MasterDefaultStartupMsg::Fields(Wire& wire)
{
    wire(m_Startup);
}

void MasterLogsMsg::Fields(Wire& wire)
{
    wire(m_Logs);
}

void GetMasterOptionsMsg::Fields(Wire& wire)
{
    wire(m_Names);
}

void SetMasterOptionsMsg::Fields(Wire& wire)
{
    wire(m_Section, m_Values);
}

void GetMasterLimitsMsg::Fields(Wire& wire)
{
    wire(m_Types);
}

void SetMasterLimitsMsg::Fields(Wire& wire)
{
    wire(m_Limits);
}

void GetMasterRestrictionsMsg::Fields(Wire& wire)
{
    wire(m_Names);
}

void SetMasterRestrictionsMsg::Fields(Wire& wire)
{
    wire(m_Restrictions);
}

}
