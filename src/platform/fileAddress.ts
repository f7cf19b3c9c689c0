export interface FileAddress {
  /** Good for pictures and players, until it is released. */
  readonly url: string;
  release(): void;
}

export function createFileAddress(file: Blob): FileAddress {
  const url = URL.createObjectURL(file);
  return { url, release: () => URL.revokeObjectURL(url) };
}
