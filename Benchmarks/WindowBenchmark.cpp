// Measures the time until the DSN setup window is first painted, compared with an empty GTK dialog. It needs
// a display: xvfb-run build/release/bin/WindowBenchmark

#include <benchmark/benchmark.h>
#include <gtk/gtk.h>
#include <odbcinst.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>

#include "TemporaryFolder.h"

namespace {

// Ends the process when its first window has been painted.
gboolean ExitAfterFirstPaint(void*) {
  GList* const windows = gdk_display_get_default() ? gtk_window_list_toplevels() : nullptr;
  GdkWindow* const window = windows ? gtk_widget_get_window(GTK_WIDGET(windows->data)) : nullptr;
  g_list_free(windows);
  // Returning true keeps the timer going. A window has no GdkWindow until it is realized, so the
  // function is called again until then.
  if (!window) return true;
  const auto onPainted = +[](GdkFrameClock*, void*) {
    // Waits until the display server has handled the drawing requests, so that their cost is part
    // of the measured time.
    gdk_display_sync(gdk_display_get_default());
    _exit(0);
  };
  g_signal_connect(gdk_window_get_frame_clock(window), "after-paint", G_CALLBACK(onPainted), nullptr);
  return false;
}

// Each iteration times a whole child process, from fork to exit, so GTK is initialized afresh
// every time. Exit status 0 comes only from the paint handler.
void ShowInNewProcess(benchmark::State& state, void (*show)()) {
  for (auto _ : state) {
    const pid_t child = fork();
    if (child == 0) {
      // The timer can be added before GTK is initialized; it fires once show runs the main loop.
      g_timeout_add(1, ExitAfterFirstPaint, nullptr);
      show();
      // Reached only if show returns before a window was painted, for example without a display.
      _exit(1);
    }
    int status = 0;
    if (waitpid(child, &status, 0) != child || status != 0) return state.SkipWithError("no window");
  }
}

void ShowSetup(benchmark::State& state) {
  const Kovra::TemporaryFolder folder;
  folder.Write("odbcinst.ini", "[Halvo]\nDriver=" DRIVER_FOLDER "/libHalvoODBC.so\nSetup=" DRIVER_FOLDER
                               "/libHalvoODBC.so\n");
  // The child processes inherit these variables.
  setenv("ODBCSYSINI", folder.GetPath("").c_str(), 1);
  setenv("ODBCINI", folder.Write("odbc.ini", "").c_str(), 1);
  ShowInNewProcess(state, [] { SQLConfigDataSource(nullptr, ODBC_ADD_DSN, "Halvo", ""); });
}
BENCHMARK(ShowSetup)->UseRealTime()->Unit(benchmark::kMillisecond);

void ShowEmptyDialog(benchmark::State& state) {
  ShowInNewProcess(state, [] {
    if (gtk_init_check(nullptr, nullptr)) gtk_dialog_run(GTK_DIALOG(gtk_dialog_new()));
  });
}
BENCHMARK(ShowEmptyDialog)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
