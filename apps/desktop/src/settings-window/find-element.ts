/** Throws if the element is missing: the build is broken then, and the page must not half work. */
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
