/**
 * Finds text in a page by joining its visible text nodes into one string, mapping each hit back to
 * a Range and painting the ranges as CSS highlights. The search lives in the store between calls:
 * findText reuses it while text and case stay the same and no restart is asked for, and
 * stopFinding removes it.
 */
export interface Search {
  text: string;
  matchCase: boolean;
  ranges: Range[];
  active: number;
}

export interface FindRequest {
  text: string;
  forward: boolean;
  matchCase: boolean;
  /** Searches the page again, instead of going to the next match. */
  restart: boolean;
}

/** Marks every occurrence in the page and steps through them. Runs in the page's isolated world. */
export function findText(store: { search?: Search }, { text, forward, matchCase, restart }: FindRequest) {
  const known = store.search;
  if (restart || known?.text !== text || known.matchCase !== matchCase) {
    // Starts one step before the wanted match, as the step below runs for a new search too:
    // forward goes from -1 to 0, and backward from 0 to the last match.
    store.search = { text, matchCase, ranges: collect(), active: forward ? -1 : 0 };
  }
  const search = store.search as Search;
  const { length } = search.ranges;
  // Adding the length keeps the remainder from being negative: with 3 matches, backward from 0
  // gives (0 - 1 + 3) % 3 = 2.
  if (length > 0) search.active = (search.active + (forward ? 1 : -1) + length) % length;
  mark(search);
  return { matches: length, activeMatchOrdinal: length > 0 ? search.active + 1 : 0 };

  function collect(): Range[] {
    const fold = (value: string) => (matchCase ? value : value.toLowerCase());
    const nodes: { node: Text; start: number }[] = [];
    let content = "";
    let block: Element | null = null;
    const walker = document.createTreeWalker(document.body ?? document, NodeFilter.SHOW_TEXT);
    for (let node = walker.nextNode() as Text | null; node; node = walker.nextNode() as Text | null) {
      const parent = node.parentElement;
      if (!parent?.checkVisibility({ visibilityProperty: true })) continue;
      let around: Element | null = parent;
      while (around && getComputedStyle(around).display === "inline") around = around.parentElement;
      // A match may span several nodes of a paragraph, but not two paragraphs.
      if (around !== block) content += "\n";
      block = around;
      nodes.push({ node, start: content.length });
      content += fold(node.data);
    }
    const ranges: Range[] = [];
    const wanted = fold(text);
    for (let at = content.indexOf(wanted); at >= 0; at = content.indexOf(wanted, at + wanted.length)) {
      const range = new Range();
      // If a page's first paragraph has the nodes "One ", "tw" and "o", these start at 1, 5 and 7,
      // after the line break. "two" is found at 5 and ends before 8, so the range runs from offset
      // 0 in "tw" to offset 1 in "o".
      const first = nodes.findLast(({ start }) => start <= at);
      const last = nodes.findLast(({ start }) => start < at + wanted.length);
      if (!first || !last) continue;
      range.setStart(first.node, at - first.start);
      range.setEnd(last.node, at + wanted.length - last.start);
      ranges.push(range);
    }
    return ranges;
  }

  function mark({ ranges, active }: Search): void {
    if (!CSS.highlights.has("found")) {
      const style = new CSSStyleSheet();
      style.replaceSync(
        "::highlight(found) { background: #ff0; color: #000 } ::highlight(found-active) { background: #f90; color: #000 }",
      );
      document.adoptedStyleSheets.push(style);
    }
    const current = ranges[active];
    CSS.highlights.set("found", new Highlight(...ranges));
    CSS.highlights.set("found-active", new Highlight(...(current ? [current] : [])));
    current?.startContainer.parentElement?.scrollIntoView({ block: "nearest" });
  }
}

/** Ends the search. Depending on the action, selects the current match, or also clicks it. */
export function stopFinding(
  store: { search?: Search },
  action: "activateSelection" | "clearSelection" | "keepSelection",
): void {
  const range = store.search?.ranges[store.search.active];
  store.search = undefined;
  // Empties the highlights but leaves them registered, so that mark() doesn't add its style sheet
  // again at the next search.
  CSS.highlights.get("found")?.clear();
  CSS.highlights.get("found-active")?.clear();
  if (!range || action === "clearSelection") return;
  const selection = getSelection();
  selection?.removeAllRanges();
  selection?.addRange(range);
  if (action === "activateSelection") range.startContainer.parentElement?.click();
}
