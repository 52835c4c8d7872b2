// Whole studies on their way from the image database to the screen.
#pragma once

#include "interfaces/DataBase.h"

#include <QSet>

#include <span>

class IDataContainer2;
class IDataItem;
class TInstance;
class TLoadAction;

struct StoredImage
{
    TImageRecord record;
    std::shared_ptr<IFullPath> path = {};
};

// Of the patient to whom the loaded image will belong.
int GetPatientKey(const TImageRecord& image);

// What is about to be loaded, before any file is opened.
class TStudyTree
{
public:
    // Adds an image, once. Those of a series stay together, and so do the series of a study, in the order in
    // which the first of them came.
    void Add(const TImageRecord& record, const std::shared_ptr<IFullPath>& path = {});

    bool IsEmpty() const { return m_images.empty(); }
    const std::vector<StoredImage>& GetImages() const { return m_images; }
    // The images of each series; valid until an image is added.
    using Series = std::span<const StoredImage>;
    std::vector<Series> GetSeries() const;

    // The studies of the patient to whom the image belongs, each by its first image. The newest comes first,
    // those of one moment by their UIDs.
    std::vector<const TImageRecord*> GetStudiesOfPatient(const TImageRecord& image) const;
    // "PRIMARY" in the patient's newest study, "PRIOR1" to "PRIOR3" in those before it, else empty.
    QString GetRelation(const TImageRecord& image) const;

private:
    std::vector<StoredImage> m_images;
    QSet<QString> m_uids;
};

struct StudyLoading
{
    // The Series Instance UIDs of the series whose images come before all others. When there are none, these
    // are the first series of the tree, as many as the window has places.
    QStringList firstSeries = {};
    // Images that are loaded already stay. Otherwise they are closed, but only when the first new one is
    // there.
    bool onlyFreeAreas = false;
    int windowTag = -1; // -1: the first window
    // Called in the main thread when the first image is about to get its place. It may divide the window.
    std::function<void(const IDataItem& first)> onFirstImage = {};
    // The moment at which the user has asked for this, when that wasn't just now. What he has asked for since
    // is more important.
    std::shared_ptr<TLoadAction> wish = {};
};

// Makes room for other studies: all patients leave but those with images that were made here and aren't
// stored, and with opened files that the function keeps. The user was asked before the first image arrived,
// and may have made one or drawn on one meanwhile. With a wish, only those leave that it replaces.
void CloseFormerPatients(IDataContainer2& container, const TLoadAction* wish = nullptr,
    const std::function<bool(const TInstance& openedFile)>& keeps = {});

// The user turns to other images in the window, -1 being the first one: what he asked for before still comes,
// but doesn't take the window back when it is there. With a request, only older ones are meant.
void LeaveFormerRequests(int windowTag, const TLoadAction* newer = nullptr);

// Main thread; returns at once. Series load side by side, the first image of each first. Nobody asks here
// about unsaved images that go: the caller has done it (viewer/studies/UnsavedImages.h). Raises when a series
// that is to come first isn't in the tree.
void LoadStudies(const TStudyTree& tree, const StudyLoading& loading = {});
