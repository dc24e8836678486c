/**
 * Translates between the text of a shortcut, a typed character and the key data that Chromium's
 * keyboard events carry. `parseKeys` and `keyOf` work out the modifiers and leave the key itself
 * to `findKey`, which tries named keys, function keys, punctuation, letters, digits and at last
 * any single character. `nameKeys` goes the other way and writes a press as text.
 */
export interface Key {
  key: string;
  code: string;
  keyCode: number;
  /** What the key types if no modifier but Shift is held. */
  text?: string;
}

export interface KeyPress extends Key {
  shift: boolean;
  control: boolean;
  alt: boolean;
  meta: boolean;
  /** Chromium's names for the editing commands that the key runs in a text field. */
  commands?: string[];
}

/**
 * Looked up in lower case. "CommandOrControl" means Control here, whatever the platform.
 */
const MODIFIERS: Record<string, keyof Pick<KeyPress, "alt" | "control" | "meta" | "shift">> = {
  alt: "alt",
  cmd: "meta",
  command: "meta",
  commandorcontrol: "control",
  control: "control",
  ctrl: "control",
  meta: "meta",
  option: "alt",
  shift: "shift",
  super: "meta",
};

/**
 * Looked up in lower case. Only entries with a third value type something, so Tab and Escape send
 * no text.
 */
const NAMED: Record<string, [key: string, keyCode: number, text?: string]> = {
  backspace: ["Backspace", 8],
  tab: ["Tab", 9],
  enter: ["Enter", 13, "\r"],
  return: ["Enter", 13, "\r"],
  escape: ["Escape", 27],
  esc: ["Escape", 27],
  space: [" ", 32, " "],
  pageup: ["PageUp", 33],
  pagedown: ["PageDown", 34],
  end: ["End", 35],
  home: ["Home", 36],
  arrowleft: ["ArrowLeft", 37],
  arrowup: ["ArrowUp", 38],
  arrowright: ["ArrowRight", 39],
  arrowdown: ["ArrowDown", 40],
  left: ["ArrowLeft", 37],
  up: ["ArrowUp", 38],
  right: ["ArrowRight", 39],
  down: ["ArrowDown", 40],
  insert: ["Insert", 45],
  delete: ["Delete", 46],
};

/**
 * "+" shares the physical key of "=", so both have the code "Equal". Other shifted characters,
 * such as "?", aren't listed and reach the last case of `findKey`.
 */
const PUNCTUATION: Record<string, [code: string, keyCode: number]> = {
  ";": ["Semicolon", 186],
  "=": ["Equal", 187],
  "+": ["Equal", 187],
  ",": ["Comma", 188],
  "-": ["Minus", 189],
  ".": ["Period", 190],
  "/": ["Slash", 191],
  "`": ["Backquote", 192],
  "[": ["BracketLeft", 219],
  "\\": ["Backslash", 220],
  "]": ["BracketRight", 221],
  "'": ["Quote", 222],
};

/** Reads "Control+Shift+V", "Enter" or "Control++" as the keys of an English keyboard. */
export function parseKeys(keys: string): KeyPress {
  const press = { shift: false, control: false, alt: false, meta: false };
  // Each modifier needs its own "+", and at least one character must remain as the name.
  // "Control+Shift+V" splits into "Control+Shift+" and "V", "Control++" into "Control+" and "+".
  // An empty text doesn't match, so its name stays empty and `findKey` throws.
  const [, modifiers = "", name = ""] = /^((?:[^+]+\+)*)(.+)$/.exec(keys) ?? [];
  for (const modifier of modifiers.split("+").filter(Boolean)) {
    const field = MODIFIERS[modifier.toLowerCase()];
    if (!field) throw new Error(`"${modifier}" in "${keys}" is no modifier key.`);
    press[field] = true;
  }
  return { ...press, ...findKey(name, press.shift) };
}

/** The key that types a character. */
export function keyOf(character: string): KeyPress {
  // True for capital letters only: "A" needs Shift, but "?" has no lower case and counts as
  // unshifted.
  const shift = character !== character.toLowerCase();
  const key = findKey(character === "\n" ? "Enter" : character === " " ? "Space" : character, shift);
  return { ...key, shift, control: false, alt: false, meta: false };
}

function findKey(name: string, shift: boolean): Key {
  const named = NAMED[name.toLowerCase()];
  if (named) {
    const [key, keyCode, text] = named;
    return { key, code: key === " " ? "Space" : key, keyCode, ...(text ? { text } : {}) };
  }
  const functionKey = /^F(\d{1,2})$/i.exec(name)?.[1];
  // F1 has the key code 112, so F5 gets 111 + 5 = 116.
  if (functionKey) return { key: `F${functionKey}`, code: `F${functionKey}`, keyCode: 111 + Number(functionKey) };
  const punctuation = PUNCTUATION[name];
  if (punctuation) return { key: name, code: punctuation[0], keyCode: punctuation[1], text: name };
  if (/^[a-z]$/i.test(name)) {
    // Shift decides the case, not the spelling: "Control+V" gives the key "v", "Control+Shift+v"
    // gives "V". Code and key code are the same for both, "KeyV" and 86.
    const key = shift ? name.toUpperCase() : name.toLowerCase();
    return { key, code: `Key${name.toUpperCase()}`, keyCode: name.toUpperCase().charCodeAt(0), text: key };
  }
  if (/^\d$/.test(name)) return { key: name, code: `Digit${name}`, keyCode: name.charCodeAt(0), text: name };
  // Spreading counts code points, so an emoji made of two UTF-16 units passes as one character. It
  // has no physical key, but still types its text.
  if ([...name].length === 1) return { key: name, code: "", keyCode: 0, text: name };
  throw new Error(`No key is called "${name}".`);
}

/** Names the keys as menus do. Shift is left out where it only serves to type the character, as in "Control++". */
export function nameKeys({ key, control, alt, meta, shift }: KeyPress): string {
  const needsShift = key.length === 1 && key.toLowerCase() === key.toUpperCase();
  const held = [control && "Control", alt && "Alt", meta && "Meta", shift && !needsShift && "Shift"].filter(Boolean);
  return [...held, key === " " ? "Space" : key].join("+");
}

export function isModifierKey(key: string): boolean {
  return ["Alt", "AltGraph", "Control", "Meta", "Shift"].includes(key);
}
