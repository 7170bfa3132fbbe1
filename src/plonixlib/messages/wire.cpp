#include <plonix/wire.h>

#include <plonix/engine.h>
#include <plonix/jobhistory.h>
#include <plonix/query.h>

namespace plonix {

Wire::Block::Block(Wire& wire, signed char revision, unsigned char flags)
    : m_Wire(wire),
      m_Flags(flags)
{
    if (!wire.Reading()) {
        m_Writer.Mark(wire.Out(), revision, flags);
        return;
    }
    m_Reader.Attach(wire.In());
    m_End = wire.In().Position() + m_Reader.Size();
}

Wire::UnadjustedTimes::UnadjustedTimes(Wire& wire)
    : m_In(wire.m_In),
      m_Adjustment(m_In ? m_In->AdjustTime(nullptr) : nullptr)
{
}

Wire::UnadjustedTimes::~UnadjustedTimes()
{
    if (m_In)
        m_In->AdjustTime(m_Adjustment);
}

void Transfer(Wire& wire, PlonixObject& object)
{
    if (wire.Reading())
        object.Read(wire.In());
    else
        object.Send(wire.Out());
}

void Transfer(Wire& wire, EngineHistoryElement& element)
{
    wire(element.time, element.id, element.text);
}

void Transfer(Wire& wire, JobHistory& history)
{
    if (wire.Reading())
        history.UnpackHistory(wire.In(), wire.Version());
    else
        history.PackHistory(wire.Out());
}

void Transfer(Wire& wire, WorkHistoryElement& element)
{
    if (wire.Reading())
        element.UnpackElement(wire.In(), wire.Version());
    else
        element.PackElement(wire.Out());
}

void Transfer(Wire& wire, Query& query)
{
    if (wire.Reading())
        query = UnpackQuery(wire.In(), wire.Version());
    else
        PackQuery(query, wire.Out());
}

}
