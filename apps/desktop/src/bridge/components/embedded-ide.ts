import type {
  DesktopEmbeddedIdeBounds,
  DesktopEmbeddedIdeOcclusion,
  DesktopEmbeddedIdeState,
  DesktopEmbeddedIdeTarget,
} from "../contract/embedded-ide.ts";

type IdeState = Promise<DesktopEmbeddedIdeState> | DesktopEmbeddedIdeState;

/** Only a shell that can show one page on top of another has this component. */
export interface EmbeddedIde {
  isAvailable: () => boolean;
  show: (request: { target: DesktopEmbeddedIdeTarget; bounds: DesktopEmbeddedIdeBounds }) => IdeState;
  setBounds: (bounds: DesktopEmbeddedIdeBounds) => IdeState;
  setOcclusion: (occlusion: DesktopEmbeddedIdeOcclusion) => IdeState;
  focus: () => boolean;
  reload: () => boolean;
  park: () => IdeState;
  dispose: () => IdeState;
}
