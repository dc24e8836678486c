/** A page without one of its parts is a broken build: it stops at once instead of working half. */
export function findElement<Kind extends HTMLElement>(id: string, kind: abstract new () => Kind): Kind {
  return findAll(`#${id}`, kind)[0]!;
}

export function findAll<Kind extends HTMLElement>(selector: string, kind: abstract new () => Kind): Kind[] {
  const elements = [...document.querySelectorAll(selector)].filter(
    (element): element is Kind => element instanceof kind,
  );
  if (elements.length === 0) throw new Error(`Missing required element: ${selector}`);
  return elements;
}
