/*
 * Starts the application with the settings from the page's JSON, or acts out the failure that
 * `fault` names. Marking the root comes before `startApp`, so "empty-root" leaves a marked but
 * empty page, and "never-starts" not even the mark.
 */
import { startApp } from "./app.ts";
import { client } from "./client.ts";

interface PageConfiguration {
  backend: string;
  controlPlane: string;
  fault: string | null;
}

const root = document.getElementById("root")!;
const { fault, ...peers }: PageConfiguration = JSON.parse(document.getElementById("configuration")!.textContent!);

if (fault === "lost-picture") document.body.append(Object.assign(new Image(), { src: "/lost.png" }));
const startedAt = Date.now();
// Blocks the page's thread for six seconds, which a timer wouldn't do.
while (fault === "slow-start" && Date.now() < startedAt + 6_000);

if (fault !== "never-starts") {
  root.dataset.desktopBootstrapStarted = "true";
  if (fault !== "empty-root") {
    startApp(root, peers, { answersFlush: fault !== "no-flush" });
    client.desktopShell?.reportRendererPresentationReady();
  }
}
if (fault === "busy") {
  setTimeout(() => {
    for (;;);
  }, 500);
}
// The application goes on in an element that the document no longer shows.
if (fault === "blank-later") setTimeout(() => root.replaceWith(root.cloneNode(false)), 500);
