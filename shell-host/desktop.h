#pragma once

#include <QtCore/QJsonArray>
#include <QtCore/QJsonObject>
#include <QtCore/QObject>
#include <QtCore/QPoint>
#include <QtCore/QTimer>
#include <QtCore/QTranslator>
#include <QtDBus/QDBusMessage>
#include <functional>
#include <memory>

class DesktopClipboard;
class Link;
class QMenu;
class QSystemTrayIcon;
class QWidget;

/// Everything of the person's desktop that is no window: screens, clipboard, dialogs, menus, tray, colour scheme.
class Desktop : public QObject {
    Q_OBJECT
public:
    Desktop(Link &link, std::function<QWidget *(int)> windowOf);
    ~Desktop() override;

    bool run(const QString &operation, const QJsonObject &request, const QByteArray &bytes);
    QJsonArray displays() const;
    bool isDark() const { return dark; }
    static bool hasTray();

private slots:
    void settingChanged(const QDBusMessage &news);

private:
    using Operation = void (Desktop::*)(const QJsonObject &, const QByteArray &);
    static const QHash<QString, Operation> operations;

    void writeClipboard(const QJsonObject &, const QByteArray &);
    void readClipboard(const QJsonObject &, const QByteArray &);
    void writeSelection(const QJsonObject &, const QByteArray &);
    void timesTaken(const QJsonObject &, const QByteArray &);
    void openDialog(const QJsonObject &, const QByteArray &);
    void popUpMenu(const QJsonObject &, const QByteArray &);
    void setTray(const QJsonObject &, const QByteArray &);
    void removeTray(const QJsonObject &, const QByteArray &);
    void reveal(const QJsonObject &, const QByteArray &);
    void tellProgram(const QJsonObject &, const QByteArray &);

    void fillMenu(QMenu &menu, const QJsonArray &items);
    QStringList clipFormats() const;
    bool clipIsOurs() const;
    void watchDisplays();
    void watchPointer();
    void watchColours();
    void askLater(QDBusMessage question);
    void readAnswer(const QDBusMessage &answer);
    void takeWish(const QVariant &wrapped);
    void setDark(bool now);

    Link &link;
    const std::function<QWidget *(int)> windowOf;
    QHash<int, QSystemTrayIcon *> trays;
    QTimer pointerWatch;
    QPoint pointer;
    QString pointerDisplay;
    const bool themeIsDark;
    bool dark;
    const std::unique_ptr<DesktopClipboard> clipboard;
    QTranslator dialogWords;
};
