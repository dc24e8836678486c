/*
 * Builds a window's picture out of separate ones: each page is captured as a PNG of its own, then
 * the views' pixels are blended onto the window's page in the order of the children, so a later
 * view covers an earlier one.
 */
import { PNG } from "pngjs";
import type { Window } from "./window.ts";

/** A window as a person would see it: its page with the visible views laid over it, the last one on top. */
export async function pictureWindow(window: Window): Promise<Buffer> {
  const views = window.contentView.children.filter((view) => {
    const { width, height } = view.getBounds();
    return view.getVisible() && !view.webContents.isDestroyed() && width > 0 && height > 0;
  });
  const [page, ...layers] = await Promise.all(
    [window.webContents, ...views.map(({ webContents }) => webContents)].map((contents) => contents.picture()),
  );
  // Without views the page's PNG is returned as it is, with no decoding and encoding.
  if (layers.length === 0) return page!;
  const picture = PNG.sync.read(page!);
  layers.forEach((layer, index) => {
    lay(PNG.sync.read(layer), picture, views[index]!.getBounds());
  });
  return PNG.sync.write(picture);
}

function lay(layer: PNG, picture: PNG, at: { x: number; y: number }): void {
  const x = Math.max(0, Math.round(at.x));
  const y = Math.max(0, Math.round(at.y));
  const width = Math.min(layer.width, picture.width - x);
  const height = Math.min(layer.height, picture.height - y);
  for (let row = 0; row < height; row++) {
    for (let column = 0; column < width; column++) {
      const from = (row * layer.width + column) * 4;
      const to = ((y + row) * picture.width + x + column) * 4;
      // At alpha 51 the opacity is 0.2, so a channel of 255 over 0 becomes 51. The picture's own
      // alpha isn't changed.
      const opacity = layer.data[from + 3]! / 255;
      for (let channel = 0; channel < 3; channel++) {
        const under = picture.data[to + channel]! * (1 - opacity);
        picture.data[to + channel] = Math.round(layer.data[from + channel]! * opacity + under);
      }
    }
  }
}
