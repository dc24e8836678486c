/** In the order in which people read paths. */
export const comparePaths = new Intl.Collator().compare;
