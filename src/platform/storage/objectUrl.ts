interface ObjectUrl {
  /** Good for pictures and players, until it is released. */
  readonly url: string;
  release(): void;
}

export function createObjectUrl(file: Blob): ObjectUrl {
  const url = URL.createObjectURL(file);
  return { url, release: () => URL.revokeObjectURL(url) };
}
