#pragma once

#include <wx/wxplonixdlg.h>

namespace plonix {

class CreatorLimitsPage;
class DistributionPage;
class PoolSettingsPage;
class ProductSettingsPage;
class RestrictionsPage;
class TranslationsPage;

/// Edits the settings that the master keeps for the whole farm.
class MasterOptionsDlg : public wxPlonixDlg {
public:
    explicit MasterOptionsDlg(wxWindow* parent);

    /// Sends what the user has changed.
    void SendOptions();

private:
    bool Validate() override;

    DistributionPage* m_Distribution;
    ProductSettingsPage* m_Products;
    RestrictionsPage* m_Restrictions;
    TranslationsPage* m_Translations;
    CreatorLimitsPage* m_CreatorLimits;
    PoolSettingsPage* m_Pools;
};

}
