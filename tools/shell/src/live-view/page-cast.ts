import type { PageChannel } from "../browser/chromium/page-channel.ts";

/** Somebody who looks at a page. */
export interface Spectator {
  show(picture: Buffer): void;
}

export interface PageCast {
  join(spectator: Spectator): void;
  leave(spectator: Spectator): void;
  /** The spectator has drawn the oldest of its undrawn pictures. */
  noteDrawn(spectator: Spectator): void;
  /** Somebody uses the page: its pictures follow each other as fast as they can for a while. */
  hurry(): void;
  /** Makes the pictures smaller by this factor, so that they come faster. */
  shrink(factor: number): void;
}

interface Picture {
  data: Buffer;
  /** Lets Chromium send another picture. */
  acknowledge(): void;
}

/** How long pictures come at full speed after the person's last input. */
const HURRY_MS = 1_000;
/** The wait between pictures of a page that nobody uses, so that a mere spinner doesn't keep the computer busy. */
const CALM_MS = 200;
/** A page without a new picture for this long has come to rest. */
const REST_MS = 300;
/** How many pictures may be on their way: enough to keep a connection busy, too few to be old when they arrive. */
const ON_THE_WAY = 2;

/** Shows a page's pictures to everyone who looks, to each as fast as they can draw. */
export function createPageCast(channel: PageChannel): PageCast {
  const audience = new Map<Spectator, { undrawn: Picture[]; last: Picture | null }>();
  const drawn: Picture[] = [];
  /** Pictures of the current screencast that aren't acknowledged yet. */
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
    // Gets another picture once the page has come to rest: while two wait for their acknowledgement, Chromium skips all
    // changes, even the last one. When people resize a window, it may skip the picture of the last size, too.
    if (onTheWay.add(picture).size >= ON_THE_WAY || isResized) lookAgain();
    if (audience.size === 0) latest.acknowledge();
    for (const spectator of audience.keys()) offer(spectator);
  });

  // A new document may get a new process, whose pictures Chromium sends only after the screencast is restarted.
  channel.on("Page.frameNavigated", ({ frame }) => {
    if (frame.parentId === undefined) restart();
  });
  // Sometimes Chromium reports the navigation before the new process is there, so that restart comes too early.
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
    // JPEG would blur coloured text and lose the transparency of views.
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
