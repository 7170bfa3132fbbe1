#pragma once

#include <plonix/message.h>
#include <zelk/time.h>

/// The messages about archived jobs, which the master keeps as ".zjob" files.
namespace plonix {

/// Answered with one ZjobsMsg per archive, between ZjobsStartMsg and ZjobsEndMsg.
class GetZjobsMsg : public MessageType<GetZjobsMsg, "17ef482f-3e0b-43ff-a483-dca2af3f717c"> {};

class ZjobsStartMsg : public MessageType<ZjobsStartMsg, "2112218d-bf0c-41ae-ae56-09a7018815b4"> {};

/// Describes one archived job. Also notifies the subscribers of JobArchivedEvt.
class ZjobsMsg : public MessageType<ZjobsMsg, "db4d7e96-e7a1-4218-92fd-0009f47f619c"> {
public:
    String DisplayAsString() const override;

    UID m_ID;
    String m_Name;
    Time m_Date; ///< When the job was archived.
    uint64 m_Size = 0; ///< Of the archive file, in bytes.

protected:
    void Fields(Wire& wire) override;
};

class ZjobsEndMsg : public MessageType<ZjobsEndMsg, "54b17b9f-9e88-4468-a112-4320b5795694"> {};

/// Brings an archived job back into the farm.
class ReviveJobMsg
    : public MessageType<ReviveJobMsg, "a8a74787-deaf-4ec6-bd3f-d8f6e4776e00", IDMessage> {};

class DeleteZjobMsg
    : public MessageType<DeleteZjobMsg, "29e3ef33-ba8d-4716-bee0-7c6bb73c1b8b", IDMessage> {};

}
