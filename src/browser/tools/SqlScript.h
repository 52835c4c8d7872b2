// SQL texts as the database console takes them.
#pragma once

#include <QStringList>

#include <vector>

struct TSQLScript
{
    QString name; // of its file
    QString text;
    QString description; // its comments

    static TSQLScript FromText(const QString& name, const QString& content);
};

// The files of a folder. Those that can't be read are left out.
std::vector<TSQLScript> LoadSqlScripts(const QString& folder);

// The statement without its comment lines and without a semicolon at its end.
QString SqlWithoutComments(const QString& text);
// Whatever doesn't begin with SELECT or WITH may change data.
bool MayChangeData(const QString& statement);
// The names behind colons, each once. What stands in quotes is no parameter.
QStringList FindSqlParameters(const QString& statement);
