/*
 * Draws a small flag as SVG for a name, chosen by the name's first letter. Helpers turn short
 * strings of colour codes into stripes, chequers and crosses on a canvas of 24 by 24, and the
 * table of flags is put together from them once, when the module loads. `signalFlag` then only
 * looks up the finished markup and wraps it.
 */
import { drawing } from "./dom.ts";

const COLOURS = { r: "#cf2233", b: "#1f4fa8", y: "#fdc82f", w: "#f7f7f2", k: "#1a1d21" };
type Colour = keyof typeof COLOURS;

/**
 * The cast hides unknown codes from the type check: a letter that `COLOURS` lacks would end up as
 * "undefined" in the markup.
 */
const fill = (colour: string) => `fill="${COLOURS[colour as Colour]}"`;
const box = (colour: string, x: number, y: number, width: number, height: number) =>
  `<rect ${fill(colour)} x="${x}" y="${y}" width="${width}" height="${height}"/>`;
/**
 * The points may contain path commands: "24 4 16 12l8 8" draws a line from 24,4 to 16,12 and on by
 * 8,8 to 24,20, and "z" closes the shape.
 */
const shape = (colour: string, points: string) => `<path ${fill(colour)} d="M${points}z"/>`;
/**
 * "rwb" gives three stripes at 0, 8 and 16, each 8.1 wide. The extra 0.1 lets neighbours overlap,
 * so that no seam shows between them.
 */
const columns = (colours: string) =>
  [...colours].map((c, i) => box(c, (i * 24) / colours.length, 0, 24 / colours.length + 0.1, 24)).join("");
const rows = (colours: string) =>
  [...colours].map((c, i) => box(c, 0, (i * 24) / colours.length, 24, 24 / colours.length + 0.1)).join("");
const grid = (lines: string[]) =>
  lines
    .flatMap((line, y) =>
      [...line].map((c, x) =>
        box(c, (x * 24) / line.length, (y * 24) / lines.length, 24 / line.length + 0.1, 24 / lines.length + 0.1),
      ),
    )
    .join("");
const saltire = (ground: string, cross: string) =>
  `${box(ground, 0, 0, 24, 24)}<path stroke="${COLOURS[cross as Colour]}" stroke-width="5" d="M0 0 24 24M24 0 0 24"/>`;
/**
 * The bars reach from 9.5 to 14.5, which centres them on 12. They come after the ground, because
 * SVG paints later elements on top.
 */
const cross = (ground: string, lines: string) =>
  box(ground, 0, 0, 24, 24) + box(lines, 9.5, 0, 5, 24) + box(lines, 0, 9.5, 24, 5);
const centre = (ground: string, middle: string) => box(ground, 0, 0, 24, 24) + box(middle, 7.5, 7.5, 9, 9);

/** The international signal flags, by letter. */
const FLAGS: Record<string, string> = {
  a: columns("wb"),
  b: box("r", 0, 0, 24, 24) + shape("w", "24 4 16 12l8 8"),
  c: rows("bwrwb"),
  d: rows("ybby"),
  e: rows("br"),
  f: box("w", 0, 0, 24, 24) + shape("r", "12 0 24 12 12 24 0 12"),
  g: columns("ybybyb"),
  h: columns("wr"),
  i: `${box("y", 0, 0, 24, 24)}<circle ${fill("k")} cx="12" cy="12" r="5.5"/>`,
  j: rows("bwb"),
  k: columns("yb"),
  l: grid(["yk", "ky"]),
  m: saltire("b", "w"),
  n: grid(["bwbw", "wbwb", "bwbw", "wbwb"]),
  o: box("r", 0, 0, 24, 24) + shape("y", "0 0 24 24H0"),
  p: centre("b", "w"),
  q: box("y", 0, 0, 24, 24),
  r: cross("r", "y"),
  s: centre("w", "b"),
  t: columns("rwb"),
  u: grid(["rw", "wr"]),
  v: saltire("w", "r"),
  w: box("b", 0, 0, 24, 24) + box("w", 4, 4, 16, 16) + box("r", 8, 8, 8, 8),
  x: cross("w", "b"),
  y: `${box("y", 0, 0, 24, 24)}<path stroke="${COLOURS.r}" stroke-width="3.4" d="M-2 8 8-2M-2 17.600 17.600-2M-2 27 27-2M6.400 28 28 6.400M16 28 28 16"/>`,
  z:
    shape("k", "0 0 12 12 0 24") +
    shape("y", "0 0h24L12 12") +
    shape("b", "24 0v24L12 12") +
    shape("r", "0 24h24L12 12"),
};

/** A machine's flag: the first letter of its name as ships would hoist it. */
export function signalFlag(name: string): Node {
  // Digits and signs are skipped: "42-box" gives "b". A name without any letter from a to z gets
  // "q", the plain yellow flag. Only this letter is used for the lookup, so no part of the name
  // itself enters the markup.
  const letter = /[a-z]/i.exec(name)?.[0].toLowerCase() ?? "q";
  return drawing(`<svg class="flag" viewBox="0 0 24 24" aria-hidden="true">${FLAGS[letter]}</svg>`);
}
