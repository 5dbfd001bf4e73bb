#include "app/imagewin/browser/module.h"

#include <QMdiArea>
#include <QMdiSubWindow>
#include <QPointer>
#include <filesystem>

#include "app/base/capture_names.h"
#include "app/imagewin/browser/browse_view.h"
#include "app/imagewin/browser/exhibit_view.h"
#include "app/imagewin/browser/folder_pane.h"
#include "app/imagewin/browser/mosaic_page.h"
#include "lintavo/lintavo.h"
#include "platform/paths.h"

namespace {

std::unique_ptr<ThumbCache> thumbs;
QPointer<FolderPane> pane;

ThumbCache& thumb_cache() {
  if (!thumbs) {
    const std::filesystem::path beside = platform::get_user_data_path("");
    thumbs = std::make_unique<ThumbCache>(beside.empty() ? std::string() : (beside.parent_path() / "thumbs").string());
  }
  return *thumbs;
}

void show_in_browser(const QString& folder) {
  if (g_full_screen) return;
  CBrowseView* browser = CBrowseView::current();
  if (!browser) {
    browser = new CBrowseView(thumb_cache());
    if (pane) QObject::connect(browser, &CBrowseView::folder_read, pane, &FolderPane::show_folder);
    browser->show_folder(folder);
    shell().new_child(Browser, browser, browser->windowTitle());
    shell().show_pane(Dock::Folders, browser);
    // The browser gets all available room, since users want to see many pictures at once.
    if (auto* const window = qobject_cast<QMdiSubWindow*>(browser->parentWidget()); window && !window->isMaximized()) {
      window->setGeometry(window->mdiArea()->viewport()->rect());
    }
    return;
  }
  browser->show_folder(folder);
  shell().activate(browser);
}

QWidget* make_pane() {
  pane = new FolderPane;
  QObject::connect(pane, &FolderPane::chosen, pane, show_in_browser);
  return pane;
}

void open_browser(const Context&) {
  const QString last = kLastFolder.read();
  show_in_browser(CBrowseView::current() ? CBrowseView::current()->folder()
                  : last.isEmpty()       ? get_capture_folder(g_astro_mode ? kAstroFolder : kAutoFolder)
                                         : last);
}
void open_gallery(const Context&) {
  if (CExhibitView::current()) {
    shell().activate(CExhibitView::current());
  } else {
    shell().new_child(Gallery, new CExhibitView, lintavo_string("ids_gallery"));
  }
}
void close_active(const Context&) {
  shell().run_command(Cmd::Close);
}
template <class Window>
State open_state(const Context&) {
  return g_full_screen ? State::Disabled : Window::current() ? State::Checked : State::Enabled;
}
State image_open(const Context&) {
  return image_views().empty() ? State::Disabled : State::Enabled;
}

// The commands Browser and Gallery are checked while their window is open. Then they close the window if it is the
// active one, and otherwise bring it to the front.
// clang-format off
constexpr Command kCommands[] = {
    {.id = Cmd::Browser, .where = Browser, .text = "ids_menu_browser", .icon = "folder",
     .state = open_state<CBrowseView>, .run = close_active},
    {.id = Cmd::Browser, .text = "ids_menu_browser", .icon = "folder", .state = open_state<CBrowseView>,
     .run = open_browser},
    {.id = Cmd::Gallery, .where = Gallery, .text = "ids_menu_gallery", .icon = "gallery",
     .state = open_state<CExhibitView>, .run = close_active},
    {.id = Cmd::Gallery, .text = "ids_menu_gallery", .icon = "gallery", .state = open_state<CExhibitView>,
     .run = open_gallery},
    {.id = Cmd::MosaicPage, .text = "ids_menu_mosaic_page", .state = image_open,
     .run = [](const Context&) { open_mosaic_page(); }},
};
// clang-format on

constexpr DockRow kDocks[] = {{Dock::Folders, "ids_folders", make_pane}};

}  // namespace

const Module& browser_module() {
  static const Module module{.commands = kCommands,
                             .docks = kDocks,
                             .start = [] { thumb_cache(); },
                             .stop =
                                 [] {
                                   thumbs.reset();
                                   FolderWatch::wait_for_all();
                                 }};
  return module;
}
