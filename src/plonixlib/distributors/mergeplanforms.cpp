// The report and the binary form of a repeat-and-merge plan.

#include <zelk/format.h>
#include <zelk/instream.h>
#include <zelk/outstream.h>

#include "distributors/mergeplan.h"

namespace plonix::RepeatMerge {
namespace {

template <class T>
T ReadField(InStream& in)
{
    T value{};
    if (!in.Get(value))
        InStream::EndOfStream::Throw("RepeatMerge::Plan::Read");
    return value;
}

}

int Plan::ActiveFrameNumber() const
{
    const std::optional<Step> next = NextRender();
    if (next)
        return next->frame;
    return m_Source->frames.empty() ? 0 : m_Source->frames[m_ActiveFrame];
}

String Plan::FinishedNumbers(WorkType type, int frameIndex) const
{
    String text;
    for (const FrameRange& run : NumbersIn(ProgressOf(type).finished, type, frameIndex))
        AppendRange(text, run);
    return text;
}

String Plan::Report() const
{
    String report = SFormat("Finished %u of %u workers\n", FinishedUnits(), TotalUnits());
    if (IsDone())
        return report;

    const vector<int>& frames = m_Source->frames;
    report += SFormat("%zu Renders remaining (active frame: %d)\nRepeats: %zu\n",
                      m_Renders.pending.size(), ActiveFrameNumber(), frames.size());
    for (int index = 0; index < std::ssize(frames); ++index) {
        report += SFormat("Frame %d...\n\trenders: ", frames[index])
            + FinishedNumbers(WorkType::Render, index)
            + "\n\tmerges: " + FinishedNumbers(WorkType::Merge, index) + "\n";
    }

    vector<PartialImage> images = m_Images.All();
    std::erase_if(images, [](const PartialImage& image) { return image.heldBy != 0; });
    report += SFormat("Merges: %zu\n", images.size());
    for (const PartialImage& image : images) {
        report += SFormat("\t%d... client {", frames[image.frameIndex]) + image.engine.ToString()
            + "}  file {" + image.file.ToString() + "}\n";
    }
    return report;
}

void Plan::Write(OutStream& out) const
{
    out.Put(TotalUnits());
    if (IsDone())
        return;

    const vector<int>& frames = m_Source->frames;
    out.Put(FinishedUnits());
    out.Put(static_cast<unsigned int>(m_Renders.pending.size()));
    out.Put(ActiveFrameNumber());
    out.Put(static_cast<unsigned int>(frames.size()));
    for (int index = 0; index < std::ssize(frames); ++index) {
        out.Put(frames[index]);
        for (const WorkType type : k_StepTypes)
            out.Put(FinishedNumbers(type, index));
    }

    // The inputs of running merges are included, so that those merges can be redone. The image that a
    // running unit has written is not: its engine reports it again, or the unit is redone.
    vector<PartialImage> images = m_Images.All();
    std::erase_if(images, [](const PartialImage& image) { return image.writtenBy != UID::Null; });
    out.Put(static_cast<unsigned int>(images.size()));
    for (const PartialImage& image : images) {
        out.Put(frames[image.frameIndex]);
        out.Put(image.engine);
        out.Put(image.file);
    }
}

void Plan::Read(InStream& in)
{
    // The total, finished and remaining counts all follow from the sets.
    for (int skipped = 0; skipped < 3; ++skipped)
        ReadField<unsigned int>(in);
    m_ActiveFrame = IndexOf(ReadField<int>(in)).value_or(0);

    map<WorkType, vector<FrameRange>> finished;
    for (auto count = ReadField<unsigned int>(in); count > 0; --count) {
        const int frame = ReadField<int>(in);
        for (const WorkType type : k_StepTypes) {
            String numbers;
            in.Get(numbers);
            AppendPositions(finished[type], type, frame, ParseRanges(numbers));
        }
    }
    for (auto& [type, positions] : finished)
        ProgressOf(type).Finish(FrameSet(std::move(positions)));

    vector<PartialImage> images;
    for (auto count = ReadField<unsigned int>(in); count > 0; --count) {
        const std::optional<int> index = IndexOf(ReadField<int>(in));
        const auto engine = ReadField<UID>(in);
        const auto file = ReadField<UID>(in);
        if (index)
            images.push_back({.engine = engine, .file = file, .frameIndex = *index});
    }
    SetAllImages(std::move(images));
}

}
