/**
 * Describes a page's frame; `parent` is null for the top one.
 */
export interface PlatformFrame {
  readonly url: string;
  readonly parent: PlatformFrame | null;
}
