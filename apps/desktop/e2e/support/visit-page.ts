import type { ClientCall } from "./ask-client.ts";
import type { Client } from "./start-client.ts";

export type PageVisit = ReturnType<typeof visitPage>;

/** A person at one page of the client, with mouse and keyboard. An element is found by its selector and first words. */
export function visitPage({ ask, controls, waitForPage }: Client, page: number) {
  return {
    page,
    click: async (selector: string, text = "", options: { button?: "right"; count?: number } = {}) =>
      controls.click(page, await findPlace(selector, text), options),
    press: (keys: string) => controls.press(page, keys),
    type: (text: string) => controls.type(page, text),
    read: (code: string) => controls.evaluate(page, code),
    ask: <Args extends unknown[], Answer>(call: ClientCall<Args, Answer>, ...args: Args) => ask(page, call, ...args),
    /** Runs code until its result is truthy. */
    see: (code: string) => waitForPage(page, code),
  };

  async function findPlace(selector: string, text: string): Promise<{ x: number; y: number }> {
    const found = `[...document.querySelectorAll(${JSON.stringify(selector)})]
      .find((element) => element.checkVisibility() && element.textContent.trim().startsWith(${JSON.stringify(text)}))`;
    const place = await waitForPage(
      page,
      `(() => {
        const element = ${found};
        element?.scrollIntoView({ block: "nearest" });
        const area = element?.getClientRects()[0];
        return area && { x: area.x + area.width / 2, y: area.y + area.height / 2 };
      })()`,
    );
    return place as { x: number; y: number };
  }
}
