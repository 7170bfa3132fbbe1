#pragma once

#include "charts/graphctrlbase.h"

namespace plonix {

/// What a chart compares of the units of work.
enum class Sample { TotalTime, LastRunTime, Tries };

/// A time in milliseconds, or a number.
double GetSample(const WorkHistory& unit, Sample sample);
/// Returns the greatest sample of a job that the scale must hold. At least 1.
double GetLongestSample(const JobHistory& history, Sample sample);

/// The base of the charts that compare units of work. The user chooses the sample for each product.
class SampleChart : public GraphCtrlBase {
public:
    SampleChart(wxWindow* parent, ChartKind kind, const String& section, const char* sampleKey,
                bool inWindow);

    void AttachJob(const std::shared_ptr<JobInfo>& job) override;

protected:
    void AppendOptions(wxMenu& menu) override;
    /// Appends an item that gives `option` a value, and stores it for the job's product.
    template <class Option>
    void AppendChoice(wxMenu& menu, const wxString& label, const char* key, Option& option,
                      Option value);
    /// The options of the job's product.
    String OptionsSection() const;
    /// Called when the samples are others than before.
    virtual void ResetScale() {}
    Sample GetSampleKind() const { return m_Sample; }
    bool ShowsLastRun() const { return m_Sample == Sample::LastRunTime; }
    wxColour GetColor(double value, const ColorScale& scale, RunState state) const;

private:
    const String m_Section;
    const char* const m_SampleKey;
    Sample m_Sample = Sample::TotalTime;
};

/// One bar for each unit of work, or for several if there is too little space.
class HistogramCtrl : public SampleChart {
public:
    HistogramCtrl(wxWindow* parent, const String& section, bool inWindow);

    void AttachJob(const std::shared_ptr<JobInfo>& job) override;

private:
    struct Bar {
        int left;
        int right;
        int top = 0;
        double value = 0;
        RunState state = RunState::None;
        bool passes = true;
        vector<String> units{};
    };

    void Build(const JobHistory& history, const wxSize& size) override;
    void Draw(wxDC& dc, const JobHistory& history, const wxSize& size) override;
    void AppendOptions(wxMenu& menu) override;
    void ResetScale() override { m_Top = 0; }

    void BuildScale(const JobHistory& history);
    /// A value on the scale of the chart.
    double Scaled(double value) const;
    int HeightOf(double value, int height) const;
    void DrawBar(wxDC& dc, const Bar& bar, const wxSize& size);
    void DrawOutlines(wxDC& dc, int height) const;
    void DrawLimits(wxDC& dc, const JobHistory& history, const wxSize& size) const;

    bool m_Logarithmic = false;
    double m_Longest = 0;
    double m_Top = 0; // of the scale
    ColorScale m_Colors;
    vector<Bar> m_Bars;
    const Bar* m_HotBar = nullptr;
};

}
