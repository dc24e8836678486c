import type { PageChannel } from "../browser/chromium/page-channel.ts";

/** Somebody who looks at a page. */
export interface Spectator {
  show(picture: Buffer): void;
}

export interface PageCast {
  join(spectator: Spectator): void;
  leave(spectator: Spectator): void;
  /** They have drawn the oldest picture that they were shown. */
  noteDrawn(spectator: Spectator): void;
  /** Somebody uses the page: its pictures follow each other as fast as they can for a while. */
  hurry(): void;
  /** Makes the pictures smaller by this factor, and quicker. */
  shrink(factor: number): void;
}

interface Picture {
  data: Buffer;
  /** Chromium goes on to the next one only then. */
  acknowledge(): void;
}

/** How long it lasts after the person's last move. */
const HURRY_MS = 1_000;
/** A page that only turns a wheel in a corner shall not keep the computer busy. */
const CALM_MS = 200;
/** A page without a new picture for this long has come to rest. */
const REST_MS = 300;
/** Enough to keep a line busy without piling up pictures that are old when they arrive. */
const ON_THE_WAY = 2;

/** Shows a page's pictures to everyone who looks, to each as fast as they can draw. */
export function createPageCast(channel: PageChannel): PageCast {
  const audience = new Map<Spectator, { undrawn: Picture[]; last: Picture | null }>();
  const drawn: Picture[] = [];
  /** Those of this start that Chromium waits for. */
  const onTheWay = new Set<Picture>();
  let latest: Picture | null = null;
  let lastUse = 0;
  let shrinkage = 1;
  let size = { width: 0, height: 0 };
  let next: NodeJS.Timeout | undefined;
  let lastLook: NodeJS.Timeout | undefined;

  channel.on("Page.screencastFrame", ({ data, metadata, sessionId }) => {
    const { deviceWidth: width, deviceHeight: height } = metadata;
    const isResized = width !== size.width || height !== size.height;
    size = { width, height };
    const picture = {
      data: Buffer.from(data, "base64"),
      acknowledge: () => {
        if (onTheWay.delete(picture)) channel.post("Page.screencastFrameAck", { sessionId });
      },
    };
    latest = picture;
    // Chromium leaves out what changes while it waits for an answer to two, also how it ends. While people resize a window,
    // it leaves out sizes, too.
    if (onTheWay.add(picture).size >= ON_THE_WAY || isResized) lookAgain();
    if (audience.size === 0) latest.acknowledge();
    for (const spectator of audience.keys()) offer(spectator);
  });

  // A document may come with a process of its own, whose pictures Chromium sends only when asked anew.
  channel.on("Page.frameNavigated", ({ frame }) => {
    if (frame.parentId === undefined) restart();
  });
  // Now and then it has no such process yet when it says so, and its pictures never come.
  for (const event of ["Page.domContentEventFired", "Page.loadEventFired"] as const) channel.on(event, restart);

  return {
    join(spectator) {
      audience.set(spectator, { undrawn: [], last: null });
      if (audience.size === 1) start();
      else offer(spectator);
    },
    leave(spectator) {
      for (const picture of audience.get(spectator)?.undrawn ?? []) picture.acknowledge();
      audience.delete(spectator);
      if (audience.size > 0) return;
      latest = null;
      channel.post("Page.stopScreencast");
    },
    noteDrawn(spectator) {
      const picture = audience.get(spectator)?.undrawn.shift();
      if (picture) drawn.push(picture);
      offer(spectator);
      if (Date.now() - lastUse < HURRY_MS) goOn();
      else next ??= setTimeout(goOn, CALM_MS).unref();
    },
    hurry() {
      lastUse = Date.now();
      if (drawn.length > 0) goOn();
    },
    shrink(factor) {
      if (factor === shrinkage) return;
      shrinkage = factor;
      restart();
    },
  };

  function start(): void {
    onTheWay.clear();
    const limits = {
      maxWidth: Math.round(size.width / shrinkage),
      maxHeight: Math.round(size.height / shrinkage),
    };
    // JPEG would blur coloured text and fill see-through views.
    channel.post("Page.startScreencast", { format: "png", ...(shrinkage !== 1 && size.width > 0 && limits) });
  }

  function restart(): void {
    if (audience.size === 0) return;
    channel.post("Page.stopScreencast");
    start();
  }

  function lookAgain(): void {
    clearTimeout(lastLook);
    lastLook = setTimeout(restart, REST_MS).unref();
  }

  function goOn(): void {
    clearTimeout(next);
    next = undefined;
    for (const picture of drawn.splice(0)) picture.acknowledge();
  }

  function offer(spectator: Spectator): void {
    const progress = audience.get(spectator);
    if (!progress || !latest || progress.last === latest || progress.undrawn.length >= ON_THE_WAY) return;
    progress.undrawn.push(latest);
    progress.last = latest;
    spectator.show(latest.data);
  }
}
