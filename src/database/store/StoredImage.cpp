/*
 * Looks up who a stored image belongs to and where its file is, and compares two sets of keys for
 * the same patient, study and series.
 */
#include "database/store/StoredImage.h"

#include "database/connection/FixedConnectionPool.h"
#include "database/connection/SqlQuery.h"
#include "database/store/ImageSelection.h"
#include "frame/config/folders/MultiDatabaseConfig.h"
#include "interfaces/ImageNames.h"

std::optional<TUIDSet> FindStoredImage(const TDatabaseItem& database, const QString& sopInstanceUID)
{
    // The numbers in the calls below follow the order of these columns, so both must change
    // together.
    TSqlQuery query(GetConnection(database.databaseFilepath),
        QStringLiteral("SELECT pat.tag00100010, pat.tag00100020, stud.tag0020000D, ser.tag0020000E, "
                       "ser.seriesfilename, inst.fileext")
            + JoinedTables(ImageLevel::Image) + QStringLiteral(" WHERE inst.tag00080018 = :uid"));
    if (!query.Bind("uid", sopInstanceUID).ExecFirst())
        return {};
    TUIDSet image;
    image.patientName = query.GetText(0);
    image.patientID = query.GetText(1);
    image.studyInstanceUID = query.GetText(2);
    image.seriesInstanceUID = query.GetText(3);
    image.sopInstanceUID = sopInstanceUID;
    image.databaseFile = database.databaseFilepath;
    // The file name isn't stored as such: it is made from the series' file name and the image's
    // extension number. Whether the file exists isn't checked.
    const QString name = InstanceFileName(query.GetText(4), query.GetInt(5));
    image.storagePath = PicturesOf(database) + ImageSubFolder(name) + name;
    return image;
}

bool IsSamePlace(const TImageKeys& one, const TImageKeys& other)
{
    // Trims before it cuts, so leading blanks don't use up the length. "Doe^Jane " and "DOE^JANE"
    // count as the same name.
    const auto isSameText = [](const QString& a, const QString& b, int characters) {
        return DbUpper(CutText(a.trimmed(), characters)) == DbUpper(CutText(b.trimmed(), characters));
    };
    // UIDs must match exactly, and the image's own UID plays no part.
    return isSameText(one.patientName, other.patientName, 255)
        && isSameText(one.patientID, other.patientID, 64) && one.studyInstanceUID == other.studyInstanceUID
        && one.seriesInstanceUID == other.seriesInstanceUID;
}
