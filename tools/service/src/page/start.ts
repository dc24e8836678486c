const root = document.getElementById("root")!;
const fault = document.documentElement.dataset.fault;
if (fault !== "never-starts") {
  root.dataset.desktopBootstrapStarted = "true";
  if (fault !== "empty-root") {
    root.innerHTML = "<main><h1>Orvane</h1><p>Your machines and threads.</p></main>";
    const shell = (window as unknown as { desktopShell?: Record<string, (...args: unknown[]) => unknown> })
      .desktopShell;
    if (fault === "no-flush") shell?.subscribeBeforeCloseFlushRequest?.(() => new Promise(() => {}));
    shell?.subscribeNavigationRequested?.((request: unknown) => {
      history.pushState(null, "", (request as { path: string }).path);
    });
    shell?.reportRendererPresentationReady?.();
    if (fault === "busy")
      setTimeout(() => {
        for (;;);
      }, 500);
    if (fault === "blank-later") setTimeout(() => root.replaceChildren(), 500);
  }
}
