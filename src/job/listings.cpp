// The commands that print jobs and products.

#include <utility>

#include <plonix/enginemessages.h>
#include <plonix/infomessages.h>
#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/poolmessages.h>
#include <zelk/console.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "jobcommand.h"
#include "tools/output.h"

namespace plonix {
namespace {

/// Passes on the jobs that the filter does not hide.
class FilteredCommand : public BatchCommand {
public:
    FilteredCommand(ToolApp& app, const JobRequest& request) : BatchCommand(app, request)
    {
        app.Handle<PoolMsg>([this](const PoolMsg& pools) { m_Filter.ResolvePools(pools.m_Pools); });
        app.Handle<EngineMsg>(
            [this](const Engine& engine) { m_Filter.ResolveEngines(engine.ID(), engine.Name()); });
    }

    void Ask() override
    {
        // The master answers in order, so the names are resolved before the first job arrives.
        if (m_Filter.HasPools()) {
            const auto engines = GetEngineInfoMsg::Create();
            engines->AddAll();
            m_App.Send(GetPoolsMsg::Create());
            m_App.Send(engines);
        }
        BatchCommand::Ask();
    }

private:
    virtual void OnMatch(const Job& job) = 0;

    void OnJob(const std::shared_ptr<Job>& job) override
    {
        if (!m_Filter.IsHidden(*job))
            OnMatch(*job);
    }

    JobFilter m_Filter = m_Request.filter;
};

class CountCommand final : public FilteredCommand {
public:
    using FilteredCommand::FilteredCommand;

private:
    void OnMatch(const Job&) override { ++m_Count; }

    void OnEnd() override
    {
        FilteredCommand::OnEnd();
        PrintLine(SFormat("%d Jobs Found.", m_Count));
    }

    int m_Count = 0;
};

class ListCommand : public FilteredCommand {
public:
    using FilteredCommand::FilteredCommand;

private:
    /// The names to print if the command line has none. Called for the first job.
    virtual vector<String> DefaultNames(const Job&) const
    {
        return {p_ID, p_Name, p_Type, p_TypeString};
    }

    void OnMatch(const Job& job) override
    {
        if (m_Names.empty())
            m_Names = DefaultNames(job);
        const bool all = !m_Names.empty() && m_Names.front() == "*";
        DisplayJobInfo(job, all ? GetAllParameterNames(job) : m_Names);
    }

    void DisplayJobInfo(const Job& job, const vector<String>& names)
    {
        if (std::exchange(m_First, false))
            Print(FormatJobHeader(names, m_Request.layout));
        Print(FormatJob(job, names, m_Request.layout));
    }

    vector<String> m_Names = m_Request.parameterNames;
    bool m_First = true;
};

class InfoCommand final : public ListCommand {
public:
    using ListCommand::ListCommand;

private:
    vector<String> DefaultNames(const Job& job) const override { return GetAllParameterNames(job); }
};

class QueryCommand final : public BatchCommand {
public:
    QueryCommand(ToolApp& app, const JobRequest& request) : BatchCommand(app, request)
    {
        Print("{\"Products\": " + ProductsAsJSON(/*readable=*/false) + ", \"Jobs\": [");
    }

    void Ask() override { m_App.Send(QueryJobsMsg::Create(m_Request.query)); }

private:
    void OnJob(const std::shared_ptr<Job>& job) override
    {
        Print(std::exchange(m_Separator, ",") + JobAsJSON(*job));
    }

    void OnEnd() override
    {
        PrintLine("]}");
        m_App.Finish();
    }

    const char* m_Separator = "";
};

class ProductInfoCommand final : public JobCommand {
public:
    using JobCommand::JobCommand;

    void Ask() override
    {
        const String& product = m_Request.argument;
        PrintLine(product.Empty() ? ListProducts(m_Request.layout) : Describe(product));
        m_App.Finish();
    }

private:
    String Describe(const String& product) const
    {
        if (UID type; JobFactory::FindType(product, type))
            return ListParameters(*JobFactory::GetProduct(type), m_Request.layout);

        const String error = "Cannot find a product '" + product + "'";
        LogError(error);
        stdErr.PutLine(error);
        return {};
    }
};

}

const CommandFactory k_NewList = NewCommand<ListCommand>;
const CommandFactory k_NewCount = NewCommand<CountCommand>;
const CommandFactory k_NewInfo = NewCommand<InfoCommand>;
const CommandFactory k_NewQuery = NewCommand<QueryCommand>;
const CommandFactory k_NewProductInfo = NewCommand<ProductInfoCommand>;

}
