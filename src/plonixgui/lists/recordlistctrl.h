#pragma once

#include <algorithm>
#include <functional>

#include "lists/listctrlbase.h"

namespace plonix {

/// A list whose rows show records of one type, such as JobInfo, in columns that a table describes.
template <class RecordType>
class RecordListCtrl : public ListCtrlBase {
public:
    using Filter = std::function<bool(const RecordType& record)>;

    vector<ColumnType> GetColumnTypes() const override
    {
        vector<ColumnType> types;
        for (const Column<RecordType>& column : m_Columns)
            types.push_back(column.GetType());
        return types;
    }

    String GetDisplayText(int row, int column) const override
    {
        const std::shared_ptr<const RecordType> record = m_Drawn ? m_Drawn : FindInRow(row);
        if (!record)
            return {};
        const ColumnHeader& header = GetColumn(column);
        if (header.m_Type == k_CustomColumn)
            return Expand(*record, header.m_Custom);
        const auto found = FindColumn(header.m_Type);
        return found == m_Columns.end() ? String() : found->text(*record);
    }

protected:
    using Columns = ColumnTable<RecordType>;
    using Records = vector<std::pair<UID, std::shared_ptr<RecordType>>>;

    /// Without a filter, all records have a row. See also the constructor of the base.
    RecordListCtrl(wxWindow* parent, int id, const String& name, ChangeFeed* feed, Columns columns,
                   Filter filter)
        : ListCtrlBase(parent, id, name, feed),
          m_Columns(columns),
          m_Filter(std::move(filter))
    {
    }

    virtual Records GetAll() const = 0;
    /// Returns null if the record no longer exists.
    virtual std::shared_ptr<RecordType> Find(const UID& id) const = 0;
    /// Returns the content of a column that the user has defined.
    virtual String Expand(const RecordType&, const String&) const { return {}; }

    /// The record whose row is being drawn. Null at other times.
    const std::shared_ptr<const RecordType>& Drawn() const { return m_Drawn; }
    void PrepareToDraw(int row) override { m_Drawn = FindInRow(row); }
    void CleanupAfterDraw(int) override { m_Drawn.reset(); }

private:
    std::shared_ptr<const RecordType> FindInRow(int row) const
    {
        return std::static_pointer_cast<const RecordType>(GetRecord(row));
    }

    static const RecordType& Cast(const Record& record)
    {
        return *static_cast<const RecordType*>(record.get());
    }

    auto FindColumn(int type) const
    {
        return std::ranges::find(m_Columns, type, &Column<RecordType>::type);
    }

    vector<std::pair<UID, Record>> GetAllRecords() const final
    {
        Records records = GetAll();
        return {std::move_iterator(records.begin()), std::move_iterator(records.end())};
    }
    Record FindRecord(const UID& id) const final { return Find(id); }
    bool PassesFilter(const Record& record) const final
    {
        return !m_Filter || m_Filter(Cast(record));
    }
    SortKey GetKey(const Record& record, const ColumnHeader& header) const final
    {
        if (header.m_Type == k_CustomColumn)
            return SortKey(Expand(Cast(record), header.m_Custom));
        const auto found = FindColumn(header.m_Type);
        return (found == m_Columns.end() ? m_Columns.front() : *found).GetKey(Cast(record));
    }

    const Columns m_Columns;
    const Filter m_Filter;
    std::shared_ptr<const RecordType> m_Drawn;
};

}
