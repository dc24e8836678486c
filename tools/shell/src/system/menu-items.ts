/** The properties that Electron's menu items and ours have in common. */
export interface AnyMenuItem<Item> {
  readonly enabled: boolean;
  readonly id?: string;
  readonly label: string;
  readonly submenu?: { readonly items: Item[] };
  readonly type: string;
  readonly visible: boolean;
}

export type MenuPath = (string | number)[];

/** Each step names an item by its label or id, or by its place among all items. */
export function findItem<Item extends AnyMenuItem<Item>>(items: Item[], [step, ...rest]: MenuPath): Item {
  const shown = items.filter((item) => item.visible && item.type !== "separator");
  const isNamed = ({ id, label }: Item) => label === step || (id !== undefined && id === step);
  const item = typeof step === "number" ? items[step] : shown.find(isNamed);
  if (!item) throw new Error(`No menu item "${step}" among: ${shown.map(({ label }) => `"${label}"`).join(", ")}.`);
  if (!item.enabled) throw new Error(`The menu item "${step}" is disabled.`);
  return rest.length ? findItem(item.submenu?.items ?? [], rest) : item;
}
