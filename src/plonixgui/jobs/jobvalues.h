#pragma once

#include <memory>
#include <optional>

#include "jobs/detection.h"

namespace plonix {

class Job;
class Parameter;
class Product;

/// Returns the options of a command line without line breaks, which would become part of an argument.
String InOneLine(String options);

/// The values of a job that the user fills in: what a loaded job has supplied, what the user has
/// entered since, and what was detected from that. Detected values lie above those that they replace,
/// and below everything that was entered later, so both return when their reason goes away.
///
/// Another product has the same values, except those that only one program understands. These return
/// with its products. "SceneImageFormats" accompanies "ImageFormat" if the scene has named the images.
class JobValues {
public:
    const std::shared_ptr<const Product>& GetProduct() const { return m_Product; }
    /// Null without a product.
    UID Type() const;
    /// Forgets what was detected for another product, except the name of the job.
    void SetProduct(std::shared_ptr<const Product> product);

    // Values. An empty one stands for the default of the product.

    /// Returns the values of a job, which can be of another product.
    OptionMap Read(const Job& job) const;
    /// Replaces all values, also those of other programs. None of them counts as entered.
    void Load(const OptionMap& values);
    /// Returns the values that the product has.
    OptionMap GetAll() const;
    String Get(const String& name) const;
    /// Changes a value for another reason than an edit of the user.
    void Set(const String& name, const String& value);
    /// Replaces text in all values, also in those of other products.
    void Replace(const String& from, const String& to, bool exact);

    // What the user has entered

    /// Also forgets what was detected from the old value.
    void Enter(const String& name, const String& value);
    /// Returns the entered values whose parameters were removed from the product.
    vector<String> GetLost() const;
    /// Keeps what was detected. From now on, another scene replaces the entered name and range.
    void OnSubmitted();

    // Detection

    /// Returns the first entered value that was not looked at yet.
    std::optional<Detection> StartDetection();
    /// False if nobody needs the result any more.
    bool IsDetecting() const;
    /// Returns false if nobody needs these values any more.
    bool AddDetected(unsigned id, DetectedValues detected);
    /// Takes over the result of a detection from `edited`, a later state of these values, unless the
    /// user has entered its source since.
    void CopyDetected(const JobValues& edited, unsigned id);

private:
    struct Entered {
        String name;
        String value;
        String program; // empty for a value of all programs
        UID product; // for which it was entered
        bool isSubmitted = false;
        unsigned id = 0; // of the latest detection
        enum { k_Due, k_Running, k_Done } detection = k_Due;
        vector<String> kept; // values that stay whatever is detected
        DetectedValues detected;
    };

    const Parameter* FindRow(const String& name) const;
    String GetProgram() const;
    /// Returns an empty string for a value of all programs.
    String GetProgramOf(const String& name) const;
    bool IsVisible(const Entered& entered) const;
    bool IsLost(const Entered& entered) const;
    /// Returns null if there is no value.
    const String* Find(const String& name) const;
    String* Find(const String& name);
    void Remove(const String& name);

    std::shared_ptr<const Product> m_Product;
    map<String, OptionMap> m_Loaded; // by program
    vector<Entered> m_Entered; // the latest is the last
    unsigned m_LastID = 0;
};

}
