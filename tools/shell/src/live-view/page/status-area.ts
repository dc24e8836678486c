/*
 * Draws the end of the bar from each scene and turns clicks there into messages over the link. A
 * scene is first reduced to the few values that show up here, and the buttons are rebuilt only
 * when those differ from the last ones drawn. The handlers change nothing on the page themselves:
 * an effect becomes visible once a later scene brings it.
 */
import type { Scene } from "../scene.ts";
import { el, icon } from "./dom.ts";
import type { Link } from "./link.ts";
import { openMenu } from "./menu.ts";

/** What stands at the end of the bar: windows put aside, the tray, and the computer itself. */
export function createStatusArea(area: HTMLElement, link: Link): (scene: Scene) => void {
  let shown = "";
  return (scene) => {
    // Also lists windows of the person's browser, since the client's window may cover them.
    const aside = scene.windows.filter(({ address, focused, minimized }) => minimized || (address && !focused));
    const { trays, systemDark } = scene;
    // Holds just what is drawn, so moving a window leaves the existing buttons alone. Whatever
    // else the buttons come to show must be added here too, or its changes won't appear.
    const next = JSON.stringify([aside.map(({ id, title }) => [id, title]), trays, systemDark]);
    if (next === shown) return;
    shown = next;
    area.replaceChildren(
      ...aside.map(({ id, title }) =>
        el(
          "button",
          { className: "aside", title: `Show “${title}”`, onclick: () => link.post("showWindow", id) },
          title,
        ),
      ),
      ...trays.map((tray, index) => describeTray(tray, index)),
      describeComputer(systemDark),
    );
  };

  function describeTray({ icon: source, toolTip }: Scene["trays"][number], index: number): HTMLElement {
    const onclick = () => link.post("clickTray", index);
    return el("button", { title: toolTip, onclick }, source ? el("img", { src: source, alt: toolTip }) : toolTip);
  }

  function describeComputer(isDark: boolean): HTMLElement {
    const button = el("button", { title: "This computer", ariaLabel: "This computer" }, icon("computer"));
    const setDark = (darkMode: boolean) => link.post("setSurroundings", { darkMode });
    const choices: ({ label: string; checked?: boolean; run(): void } | null)[] = [
      { label: "Light theme", checked: !isDark, run: () => setDark(false) },
      { label: "Dark theme", checked: isDark, run: () => setDark(true) },
      null,
      { label: "Sleep", run: () => link.post("changePower", "sleep") },
      { label: "Lock screen", run: () => link.post("changePower", "lock") },
    ];
    const entries = choices.map((choice) => choice ?? { label: "", type: "separator" });
    // Entries and choices share their indexes, separator included: index 3 is “Sleep” in both. An
    // empty path counts as index 0, and the separator's null runs nothing.
    button.onclick = () =>
      openMenu({ entries, at: cornerOf(button), onChoose: ([index = 0]) => choices[index]?.run() });
    return button;
  }
}

function cornerOf(button: HTMLElement): { x: number; y: number } {
  const { left, bottom } = button.getBoundingClientRect();
  return { x: left, y: bottom };
}
