import { event, request, yesOrNo } from "./channel.ts";
import { asSent } from "./event-readers.ts";

/** The name under which the web application looks for the embedded IDE among the client's capabilities. */
export const DESKTOP_EMBEDDED_IDE_CAPABILITY = "embeddedIdeV1";

export const embeddedIdeAvailability = { isAvailable: yesOrNo("desktop-embedded-ide:is-available") };

/** In a client that has no embedded IDE, `show` fails and the other answers are empty. */
export const embeddedIdeChannels = {
  show: request<(request: { target: DesktopEmbeddedIdeTarget; bounds: DesktopEmbeddedIdeBounds }) => IdeState>(
    "desktop-embedded-ide:show",
    1,
  ),
  setBounds: request<(bounds: DesktopEmbeddedIdeBounds) => IdeState | undefined>("desktop-embedded-ide:set-bounds", 1),
  setOcclusion: request<(occlusion: DesktopEmbeddedIdeOcclusion) => IdeState | undefined>(
    "desktop-embedded-ide:set-occlusion",
    1,
  ),
  focus: request<() => boolean>("desktop-embedded-ide:focus"),
  reload: request<() => boolean>("desktop-embedded-ide:reload"),
  park: request<() => IdeState | null>("desktop-embedded-ide:park"),
  dispose: request<() => IdeState | null>("desktop-embedded-ide:dispose"),
  subscribe: event("desktop-embedded-ide:state-changed", asSent<IdeState>()),
};

/** The page finds it as `window.desktopEmbeddedIde`. */
export const embeddedIdeObject = { version: 1, ...embeddedIdeChannels };

export interface DesktopEmbeddedIdeTarget {
  alias: string;
  computeProvider: "e2b";
  executionInstanceId: string;
}

/** In the page's CSS pixels, before its zoom is applied. */
export interface DesktopEmbeddedIdeBounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** Tells that an element of the page now covers the editor, or no longer does. */
export interface DesktopEmbeddedIdeOcclusion {
  id: string;
  occluded: boolean;
}

export interface DesktopEmbeddedIdeState {
  errorCode: "gateway_failed" | "local_port_in_use" | "remote_unavailable" | "renderer_crashed" | null;
  occluded: boolean;
  phase: "closed" | "connecting" | "error" | "occluded" | "parked" | "ready" | "reconnecting";
  target: DesktopEmbeddedIdeTarget | null;
  visible: boolean;
}

type IdeState = DesktopEmbeddedIdeState;
