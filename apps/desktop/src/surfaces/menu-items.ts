import type { MenuItemTemplate } from "../platform/menus.ts";

type Action<Arguments extends unknown[]> = ((...values: Arguments) => void) | "" | false | null | undefined;

export const SEPARATOR: MenuItemTemplate = { type: "separator" };

/** An item without an action shows, but can't be chosen. */
export function actionItem(label: string, act: Action<[]>): MenuItemTemplate {
  return { label, enabled: Boolean(act), ...(act && { click: () => act() }) };
}

/** The action gets the state after the click. */
export function checkboxItem(label: string, checked: boolean, act: Action<[checked: boolean]>): MenuItemTemplate {
  return {
    type: "checkbox",
    label,
    checked,
    enabled: Boolean(act),
    ...(act && { click: (item: { checked: boolean }) => act(item.checked) }),
  };
}
