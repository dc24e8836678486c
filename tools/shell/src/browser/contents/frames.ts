import type { PlatformFrame } from "../../../../../apps/desktop/src/platform/frames.ts";

export interface Frame extends PlatformFrame {
  readonly id: string;
  url: string;
  readonly parent: Frame | null;
}

/** The page's frames. Each document gets a new object, so that requests of the replaced one can be told apart. */
export function createFrames() {
  const frames = new Map<string, Frame>();
  let main: Frame = { id: "", url: "", parent: null };

  return {
    main: (): Frame => main,
    /** Call it once the page exists. The id of the page is also that of its main frame. */
    begin: (id: string) => setMain({ ...main, id }),
    get: (id: string): Frame | null => frames.get(id) ?? null,
    attach: (id: string, parentId: string) => {
      frames.set(id, { id, url: "", parent: frames.get(parentId) ?? main });
    },
    detach,
    commit: (id: string, parentId: string | undefined, url: string) => {
      for (const frame of [...frames.values()]) if (frame.parent?.id === id) detach(frame.id);
      if (parentId === undefined) setMain({ id, url, parent: null });
      else frames.set(id, { id, url, parent: frames.get(parentId) ?? main });
    },
  };

  function setMain(frame: Frame): void {
    frames.delete(main.id);
    main = frame;
    frames.set(frame.id, frame);
  }

  function detach(id: string): void {
    frames.delete(id);
    for (const frame of [...frames.values()]) if (frame.parent?.id === id) detach(frame.id);
  }
}
