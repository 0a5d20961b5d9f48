#include "window.h"

#include <QtCore/QJsonArray>
#include <QtCore/QMimeData>
#include <QtGui/QCloseEvent>
#include <QtGui/QDrag>
#include <QtGui/QWindow>
#include <QtWidgets/QLayout>
#include <QtWebChannel/QWebChannel>
#include <QtWebEngineCore/QWebEngineScript>
#include <QtWebEngineCore/QWebEngineScriptCollection>

#include "link.h"
#include "native.h"

const QHash<QString, Window::Operation> Window::operations{
    {"show", &Window::appear},
    {"showInactive", &Window::appearInactive},
    {"hide", &Window::vanish},
    {"focus", &Window::focus},
    {"blur", &Window::blur},
    {"minimise", &Window::minimise},
    {"maximise", &Window::maximise},
    {"restore", &Window::restore},
    {"leaveFullScreen", &Window::leaveFullScreen},
    {"moveToTop", &Window::moveToTop},
    {"setBounds", &Window::place},
    {"setShape", &Window::shape},
    {"setGround", &Window::ground},
    {"setAlwaysOnTop", &Window::alwaysOnTop},
    {"setVisibleOnAllWorkspaces", &Window::onAllWorkspaces},
    {"setIgnorePointer", &Window::ignorePointer},
    {"setOpacity", &Window::opacity},
    {"setZoom", &Window::zoom},
    {"load", &Window::load},
    {"dragFile", &Window::dragFile},
};

static constexpr int COVER_MS = 500;
static constexpr int FRAME_MS = 17;

static Qt::WindowFlags flagsFor(bool overlay) {
    const Qt::WindowFlags flags = Qt::FramelessWindowHint | Qt::NoDropShadowWindowHint;
    if (!overlay) return flags | Qt::Window;
    // Past the window manager: the only way above full-screen programs, and nothing can hand it the focus.
    return flags | Qt::Tool | Qt::WindowStaysOnTopHint | Qt::WindowDoesNotAcceptFocus |
           Qt::X11BypassWindowManagerHint;
}

Window::Window(int id, const QJsonObject &options, QWebEngineProfile *profile, Link &link)
    : id(id),
      overlay(options["overlay"].toBool()),
      crops(overlay && native::ignoresShapes()),
      address(options["url"].toString()),
      link(link),
      page(new Page(id, address, !overlay, link, profile, this)) {
    const bool transparent = options["transparent"].toBool();
    setWindowFlags(flagsFor(overlay));
    setAttribute(Qt::WA_TranslucentBackground, transparent);
    if (overlay) {
        setAttribute(Qt::WA_ShowWithoutActivating);
        setFocusPolicy(Qt::NoFocus);
        native::keepAbove(*this);
    }
    setContextMenuPolicy(Qt::NoContextMenu);
    setWindowTitle(options["title"].toString());
    setMinimumSize(options["minWidth"].toInt(), options["minHeight"].toInt());
    resize(options["width"].toInt(), options["height"].toInt());
    if (options.contains("x")) move(options["x"].toInt(), options["y"].toInt());
    whole = geometry();
    visiblePart = rect();

    page->setBackgroundColor(transparent ? QColor(Qt::transparent) : QColor(options["ground"].toString()));
    page->bridge->onDrag = [this](int edges) { startDrag(edges); };
    auto *channel = new QWebChannel(page);
    channel->registerObject("host", page->bridge);
    page->setWebChannel(channel, QWebEngineScript::ApplicationWorld);
    addScript(QString("const WINDOW_HOST = {overlay: %1, signals: {part: %2, message: %3}};\n")
                      .arg(overlay ? "true" : "false")
                      .arg(Bridge::staticMetaObject.indexOfSignal("partReady(QString)"))
                      .arg(Bridge::staticMetaObject.indexOfSignal("messageReady(QString,QString)")) +
                  options["isolatedScript"].toString(),
              QWebEngineScript::ApplicationWorld);
    addScript(options["pageScript"].toString(), QWebEngineScript::MainWorld);
    watchPage();
    setPage(page);

    cropTimer.setInterval(FRAME_MS);
    cropTimer.setSingleShot(true);
    connect(&cropTimer, &QTimer::timeout, this, &Window::moveFrame);
    dragWatch.setInterval(100);
    connect(&dragWatch, &QTimer::timeout, this, [this] {
        if (native::isButtonDown()) return;
        dragWatch.stop();
        stateChanged();
    });
    coverWatch.setInterval(COVER_MS);
    connect(&coverWatch, &QTimer::timeout, this, [this] {
        if (native::isCovered(*this) == isCovered) return;
        isCovered = !isCovered;
        stateChanged();
    });
    load({});
    stateChanged();
}

void Window::addScript(const QString &source, quint32 world) {
    QWebEngineScript script;
    // A scope of its own, so that what stands in front of it is no global name.
    script.setSourceCode("(() => {\n" + source + "\n})();");
    script.setInjectionPoint(QWebEngineScript::DocumentCreation);
    script.setWorldId(world);
    script.setRunsOnSubFrames(false);
    page->scripts().insert(script);
}

void Window::watchPage() {
    connect(page, &Page::freshStart, this, [this] {
        pageShown = false;
        page->bridge->reset();
        report("loading");
    });
    connect(page, &QWebEnginePage::loadFinished, this, [this](bool loaded) {
        // A refused way out of a living page ends like a failed load.
        if (!loaded && pageShown) return;
        pageShown = loaded;
        reportState();
        report(loaded ? "loaded" : "failed");
    });
    connect(page, &QWebEnginePage::renderProcessTerminated, this,
            [this](QWebEnginePage::RenderProcessTerminationStatus status, int code) {
                report("gone", {{"status", int(status)}, {"code", code}});
            });
}

bool Window::run(const QString &operation, const QJsonObject &request) {
    const Operation found = operations.value(operation);
    if (!found) return false;
    lastRequest = request["seq"].toInt();
    (this->*found)(request);
    stateChanged();
    return true;
}

/// Twice: what a first collection finds unused may hold on to more, and each shrinks the room for new objects.
void Window::tidy() {
    static const auto COLLECT = "gc({type: 'major', execution: 'async'})";
    page->runJavaScript(QString("%1.then(() => %1)").arg(COLLECT), QWebEngineScript::ApplicationWorld);
}

/// The window manager forgets both when a window is hidden.
void Window::beforeShow() {
    if (isVisible()) return;
    if (isAlwaysOnTop) native::setAlwaysOnTop(*this, true);
    if (isOnAllWorkspaces) native::setOnAllWorkspaces(*this, true);
}

void Window::appear(const QJsonObject &request) {
    if (isMinimized()) setWindowState(windowState() & ~Qt::WindowMinimized);
    beforeShow();
    show();
    raise();
    if (!overlay) focus(request);
}

void Window::appearInactive(const QJsonObject &) {
    // Qt reads it only while it makes a window's native half, unless it is told here.
    createWinId();
    beforeShow();
    windowHandle()->setProperty("_q_showWithoutActivating", true);
    if (!overlay) native::leaveFocus(*this);
    show();
    windowHandle()->setProperty("_q_showWithoutActivating", overlay);
    // One that comes back must not stand over what the person works in.
    if (overlay)
        raise();
    else
        lower();
}

void Window::vanish(const QJsonObject &) { hide(); }

void Window::focus(const QJsonObject &) {
    if (overlay || !isVisible()) return;
    raise();
    native::activate(*this);
}

void Window::blur(const QJsonObject &) {
    if (isActiveWindow()) native::releaseFocus();
}

void Window::minimise(const QJsonObject &) { showMinimized(); }

void Window::maximise(const QJsonObject &) {
    // A hidden window stays hidden, and appears in its full size.
    setWindowState(windowState() | Qt::WindowMaximized);
}

void Window::restore(const QJsonObject &) {
    if (isMinimized())
        setWindowState(windowState() & ~Qt::WindowMinimized);
    else if (isMaximized())
        showNormal();
}

void Window::leaveFullScreen(const QJsonObject &) {
    if (isFullScreen()) showNormal();
}

void Window::moveToTop(const QJsonObject &) { raise(); }

void Window::place(const QJsonObject &request) {
    const QJsonObject wanted = request["bounds"].toObject();
    const QRect now = crops ? whole : geometry();
    const QRect next(wanted["x"].toInt(now.x()), wanted["y"].toInt(now.y()), wanted["width"].toInt(now.width()),
                     wanted["height"].toInt(now.height()));
    if (crops) {
        whole = next;
        crop();
        return;
    }
    // A move that nobody asked for would pin a window to where it happens to be.
    if (wanted.contains("x") || wanted.contains("y"))
        setGeometry(next);
    else
        resize(next.size());
}

void Window::shape(const QJsonObject &request) {
    const auto part = [&request](const char *name) {
        const QJsonObject told = request[name].toObject();
        return told.isEmpty() ? std::optional<QRect>()
                              : QRect(told["x"].toInt(), told["y"].toInt(), told["width"].toInt(),
                                      told["height"].toInt());
    };
    if (crops) {
        visiblePart = part("region").value_or(QRect({}, whole.size()));
        crop();
    } else {
        const std::optional<QRect> region = part("region");
        native::setShape(*this, region, part("pressed"));
        // Qt paints a whole window for each frame, also what is cut away.
        if (QWidget *view = focusProxy()) view->setMask(region.value_or(QRect()));
    }
}

/// For a frame a compositor shows the old picture in the new place, so it has to be gone before.
void Window::crop() {
    if (isVisible() && visiblePart.translated(whole.topLeft()) != geometry()) {
        setUpdatesEnabled(false);
        native::clear(*this);
        if (!cropTimer.isActive()) cropTimer.start();
    } else if (!cropTimer.isActive()) {
        moveFrame();
    }
}

void Window::moveFrame() {
    setGeometry(visiblePart.translated(whole.topLeft()));
    holdPage();
    setUpdatesEnabled(true);
}

void Window::holdPage() {
    layout()->setEnabled(false);
    if (focusProxy()) focusProxy()->setGeometry({-visiblePart.topLeft(), whole.size()});
}

void Window::ground(const QJsonObject &request) { page->setBackgroundColor(QColor(request["colour"].toString())); }

void Window::alwaysOnTop(const QJsonObject &request) {
    if (overlay) return;
    isAlwaysOnTop = request["on"].toBool();
    native::setAlwaysOnTop(*this, isAlwaysOnTop);
}

void Window::onAllWorkspaces(const QJsonObject &request) {
    if (overlay) return;
    isOnAllWorkspaces = request["on"].toBool();
    native::setOnAllWorkspaces(*this, isOnAllWorkspaces);
}

void Window::ignorePointer(const QJsonObject &request) { native::setIgnorePointer(*this, request["on"].toBool()); }

void Window::opacity(const QJsonObject &request) { setWindowOpacity(request["opacity"].toDouble()); }

void Window::zoom(const QJsonObject &request) { page->setZoomFactor(request["factor"].toDouble()); }

void Window::load(const QJsonObject &) { page->load(address); }

void Window::dragFile(const QJsonObject &request) {
    auto *drag = new QDrag(this);
    auto *data = new QMimeData;
    data->setUrls({QUrl::fromLocalFile(request["path"].toString())});
    drag->setMimeData(data);
    drag->setPixmap(QPixmap::fromImage(
        QImage::fromData(QByteArray::fromBase64(request["picture"].toString().toLatin1()), "PNG")));
    // It runs until the button is released; the link must go on meanwhile.
    QMetaObject::invokeMethod(drag, [drag] { drag->exec(Qt::CopyAction); }, Qt::QueuedConnection);
}

void Window::startDrag(int edges) {
    if (!windowHandle() || isMaximized() || isFullScreen()) return;
    dragWatch.start();
    if (edges)
        windowHandle()->startSystemResize(Qt::Edges(edges));
    else
        windowHandle()->startSystemMove();
}

bool Window::event(QEvent *event) {
    switch (event->type()) {
        case QEvent::LayoutRequest:
            // A page that comes back after a crash has another widget.
            if (crops) holdPage();
            break;
        case QEvent::WindowActivate:
        case QEvent::WindowDeactivate:
        case QEvent::WindowStateChange:
        case QEvent::Show:
        case QEvent::Hide:
        case QEvent::Move:
        case QEvent::Resize:
            stateChanged();
            break;
        default:
            break;
    }
    return QWebEngineView::event(event);
}

void Window::closeEvent(QCloseEvent *event) {
    event->ignore();
    report("close-asked");
}

void Window::report(const char *event, QJsonObject details) {
    details.insert("t", event);
    details.insert("window", id);
    link.send(details);
}

void Window::stateChanged() {
    if (reportQueued) return;
    reportQueued = true;
    QMetaObject::invokeMethod(this, &Window::reportState, Qt::QueuedConnection);
}

/// Nobody tells a window that another one has come over it.
void Window::watchCover() {
    if (!overlay && isVisible() && !isMinimized() && !isActiveWindow()) {
        if (!coverWatch.isActive()) coverWatch.start();
        return;
    }
    coverWatch.stop();
    isCovered = false;
}

void Window::reportState() {
    reportQueued = false;
    watchCover();
    const QRect bounds = crops ? whole : geometry();
    report("state", {{"seq", lastRequest},
                     {"visible", isVisible()},
                     {"minimised", isMinimized()},
                     {"covered", isCovered},
                     {"maximised", isMaximized()},
                     {"fullScreen", isFullScreen()},
                     // The window manager takes the focus while it moves the window, and gives it back.
                     {"focused", isActiveWindow() || dragWatch.isActive()},
                     {"native", qint64(internalWinId())},
                     {"x", bounds.x()},
                     {"y", bounds.y()},
                     {"width", bounds.width()},
                     {"height", bounds.height()},
                     {"zoom", page->zoomFactor()}});
}
