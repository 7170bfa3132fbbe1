#include "filechecker.h"

#include "filelist.h"

namespace plonix {

FileChecker::FileChecker(FileList& list, std::function<void()> progressed)
    : m_List(list),
      m_Window(&list),
      m_Progressed(std::move(progressed))
{
}

void FileChecker::Start(vector<size_t> files, const AnalysisSettings& settings, Finished finished,
                        FileScan::LookUp lookUp)
{
    m_Settings = settings;
    m_Finished = std::move(finished);
    m_Changed.clear();
    // The timer fetches the other results, so that a long list is not redrawn for each of them.
    m_Scan = std::make_unique<FileScan>(
        std::move(files), m_List.Files().Locator(),
        [this, window = m_Window] { CallInWindow(window, [this] { TakeResults(); }); },
        std::move(lookUp));
    m_Progressed();
}

void FileChecker::TakeResults()
{
    if (!m_Scan)
        return;

    const size_t changesBefore = m_Changed.size();
    for (const auto& [file, found] : m_Scan->TakeResults()) {
        if (m_List.Update(file, found))
            m_Changed.push_back(file);
    }
    // At the end in any case, because the settings can differ from those of the last scan.
    if (m_Changed.size() > changesBefore || m_Scan->IsFinished())
        m_List.Judge(m_Settings);
    if (!m_Scan->IsFinished())
        return m_Progressed();

    m_Scan.reset();
    if (!m_Changed.empty())
        m_List.Sort();
    m_Progressed();
    std::ranges::sort(m_Changed);
    // It may start the next scan.
    const Finished finished = std::move(m_Finished);
    finished(std::exchange(m_Changed, {}));
}

}
