let compare: Intl.Collator["compare"] | undefined;

/** Compares by the rules of the user's language. */
export function compareTexts(a: string, b: string): number {
  // Made only when something is sorted: loading the language's rules would slow down every start.
  compare ??= new Intl.Collator().compare;
  return compare(a, b);
}
