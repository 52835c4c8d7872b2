// Structured reports as plain values: a tree of content items below the facts of the whole document.
#pragma once

#include <QPointF>
#include <QString>
#include <QStringList>

#include <vector>

class IDataItem;
class TDataset;

// A coded entry.
struct BasicCode
{
    QString value{};
    QString scheme{};
    QString version{};
    QString meaning{};

    bool IsEmpty() const { return value.isEmpty() && meaning.isEmpty(); }
    // Whether this is a code of the standard's own scheme.
    bool IsDicom(QLatin1String code) const { return value == code && scheme == QLatin1String("DCM"); }
};

// What an item is to the one above it.
enum class RelationshipType
{
    None,
    Contains,
    HasProperties,
    HasObservationContext,
    HasAcquisitionContext,
    InferredFrom,
    SelectedFrom,
    HasConceptModifier
};

enum class ValueType
{
    Unknown,
    Text,
    Code,
    Number,
    DateTime,
    Date,
    Time,
    UID,
    PersonName,
    SpatialCoordinates,
    SpatialCoordinates3D,
    TemporalCoordinates,
    Composite,
    Image,
    Waveform,
    Container,
    ByReference // stands for another item of the document
};

struct ContentItem
{
    RelationshipType relationship = RelationshipType::None;
    ValueType type = ValueType::Unknown;
    BasicCode name{};
    QString observed{}; // date and time
    int number = 0;     // in the document, from 1

    // The value, or what kind of coordinates or container it is.
    QString text{};
    BasicCode code{};               // of a code; the unit of a number
    std::vector<BasicCode> codes{}; // of a code: most have one
    std::vector<QPointF> points{};  // of spatial coordinates, in image points
    QString sopClassUID{};          // of the object that it refers to
    QString sopInstanceUID{};
    bool hasPresentationState = false; // the image is to be shown with a presentation state

    std::vector<int> position{};    // of the item that a reference stands for, level by level
    int referencedNumber = 0;       // its number; 0 when there is none
    bool isReferenceTarget = false; // another item refers to this one

    std::vector<ContentItem> children{};
};

struct VerifyingObserver
{
    QString dateTime;
    QString name;
    QString organization;
};

struct SRDocument
{
    QString sopClassUID{};
    QString patientName{};
    QString patientID{};
    QString patientBirthDate{};
    QString patientSex{};
    QString referringPhysician{};
    QString manufacturer{};
    QString completionFlag{};
    QString completionFlagDescription{};
    QString verificationFlag{};
    QString contentDate{};
    QString contentTime{};
    QStringList predecessors{}; // their SOP classes
    std::vector<VerifyingObserver> verifyingObservers{};
    ContentItem root{};
    bool isIncomplete = false; // something in it is cut off or can't be understood

    // The item at a place such as 1.3.2: 1 is the root. Null when there is none.
    const ContentItem* Find(const std::vector<int>& position) const;
};

// Never raises: what is there of a damaged report is worth reading.
SRDocument ReadReport(const TDataset& data, bool isWhole = true);
// Reads a report that is loaded.
SRDocument ReadReport(IDataItem& item);
