#include <plonix/enginemessages.h>

#include <plonix/jobfactory.h>
#include <plonix/product.h>
#include <plonix/secrets.h>
#include <plonix/wire.h>
#include <zelk/application.h>
#include <zelk/format.h>

#include "jobfields.h"

namespace plonix {

namespace {

const char* StatusWord(const Engine& engine)
{
    switch (engine.Status()) {
    case Engine::k_Asleep: return "asleep";
    case Engine::k_Offline: return "offline";
    case Engine::k_Online: return "online";
    default: return "unknown";
    }
}

String DescribeEngine(const char* typeName, const Engine& engine, const String& detail = {})
{
    return String(typeName) + " for Engine '" + engine.Name() + "' " + detail + StatusWord(engine)
        + k_NL + MaskSecrets(engine).ToString();
}

/// Skips the rest of a unit that cannot be created here.
UID ReadUnitID(InStream& in)
{
    const InStream::Block block(in);
    String values;
    in.Get(values);
    PlonixObject unit(/*generateID=*/false);
    unit.Load(values);
    return unit.ID();
}

String CountOf(size_t count, const char* noun)
{
    return SFormat("%zu %s%s", count, noun, count == 1 ? "" : "s");
}

}

String EngineMsg::DisplayAsString() const
{
    return DescribeEngine(TypeName(), *this);
}

void EngineMsg::ExtractSyncID()
{
    SetSyncID(ID());
}

void EngineMsg::Fields(Wire& wire)
{
    wire(static_cast<Engine&>(*this));
}

String EngineConnectMsg::DisplayAsString() const
{
    vector<String> names;
    for (const std::shared_ptr<Job>& work : m_Work)
        names.push_back("'" + work->Name() + "'");

    String workers = SFormat("%zu workers", names.size());
    if (!names.empty())
        workers += ": " + JoinStrings(names, ", ");
    return DescribeEngine(TypeName(), *this, workers + " ");
}

void EngineConnectMsg::ExtractSyncID()
{
    SetSyncID(ID());
}

void EngineConnectMsg::Fields(Wire& wire)
{
    wire(static_cast<Engine&>(*this));
    TransferSequence(wire, m_Work, [&](std::shared_ptr<Job>& work) {
        UID type = work ? work->Type() : UID::Null;
        unsigned version = k_PlonixVersion;
        wire(type, version);
        if (!work && !JobFactory::GetProduct(type)) {
            m_UnknownWork.push_back(ReadUnitID(wire.In()));
            return;
        }
        if (!work)
            work = JobFactory::CreateJob(type);
        TransferJob(wire, *work, version);
    });
    m_Work.remove(nullptr);
}

void EngineOptionsMsg::AddOptions(UID productID, const OptionMap& options)
{
    m_ProductID = productID;
    const std::shared_ptr<const Product> product = JobFactory::GetProduct(productID);
    for (const auto& [name, value] : options) {
        if (!product || !product->IsDefaultParam(name, value))
            AddOption(name, value);
    }
}

String EngineOptionsMsg::DisplayAsString() const
{
    const std::shared_ptr<const Product> product = JobFactory::GetProduct(m_ProductID);
    String text = String(TypeName()) + " for " + CountOf(m_Engines.size(), "engine")
        + " Job type: " + (product ? product->Name() : m_ProductID.ToString()) + " (Has "
        + CountOf(m_Options.size(), "option") + ")";
    for (const auto& [name, value] : MaskSecrets(m_Options, product.get()))
        text += "\n    " + name + " = " + value;
    return text;
}

void EngineOptionsMsg::ExtractSyncID()
{
    if (m_Engines.size() == 1)
        SetSyncID(*m_Engines.begin());
}

void EngineOptionsMsg::Fields(Wire& wire)
{
    wire(m_Engines, m_ProductID, m_Options);
}

void DefaultEngineMsg::Fields(Wire& wire)
{
    wire(static_cast<CommonEngine&>(*this));
}

void RemoveEngineMsg::Fields(Wire& wire)
{
    wire(m_EngineID);
}

void EngineHistoryElementMsg::Fields(Wire& wire)
{
    wire(m_EngineID, m_Time, m_JobID, m_Text);
}

void EngineHistoryMsg::Fields(Wire& wire)
{
    wire(m_EngineID, m_History);
}

}
