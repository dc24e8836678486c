/**
 * Describes images that convert to pixels or to encoded bytes, the factory that makes them, and a
 * clipboard that is read asynchronously, item by item.
 */
export interface PlatformImage {
  isEmpty(): boolean;
  getSize(): { width: number; height: number };
  resize(options: { width?: number; height?: number; quality?: string }): PlatformImage;
  /** Four bytes for each pixel, in an order that only `createFromBitmap` knows. */
  toBitmap(): Buffer;
  toPNG(): Buffer;
  toJPEG(quality: number): Buffer;
}

export interface PlatformNativeImageFactory {
  createEmpty(): PlatformImage;
  /**
   * The buffer needs width × height × 4 bytes: 16 by 16 pixels take 1024.
   */
  createFromBitmap(buffer: Buffer, options: { width: number; height: number }): PlatformImage;
  createFromBuffer(buffer: Buffer): PlatformImage;
  /**
   * A file that is missing or unreadable gives an empty image, not an error, so check `isEmpty`.
   */
  createFromPath(path: string): PlatformImage;
}

export interface PlatformClipboardItem {
  readonly types: string[];
  getType(type: string): Promise<unknown>;
}

export interface PlatformClipboard {
  has(mimeType: string): Promise<boolean>;
  read(): Promise<PlatformClipboardItem[]>;
  readText(): Promise<string>;
  writeText(text: string): Promise<void>;
}
