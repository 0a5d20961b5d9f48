#include "look.h"

#include <QtGui/QPalette>
#include <QtWidgets/QApplication>

void applyLook(bool dark) {
    const QColor ground(dark ? "#1c1c1f" : "#fafaf7");
    const QColor field(dark ? "#141416" : "#ffffff");
    const QColor text(dark ? "#ececee" : "#1c1c1f");
    const QColor faint(dark ? "#85858c" : "#8a8a8f");
    QPalette palette(ground);
    palette.setColor(QPalette::Window, ground);
    palette.setColor(QPalette::Base, field);
    palette.setColor(QPalette::AlternateBase, ground);
    palette.setColor(QPalette::Button, ground);
    for (const auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText, QPalette::ToolTipText}) {
        palette.setColor(role, text);
        palette.setColor(QPalette::Disabled, role, faint);
    }
    palette.setColor(QPalette::PlaceholderText, faint);
    QApplication::setPalette(palette);
}
