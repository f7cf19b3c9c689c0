/** The header of a PNG with its width and height, without a picture. */
export function fakePicture(w: number, h: number, length = 40): Blob {
  const view = new DataView(new ArrayBuffer(Math.max(length, 24)));
  view.setUint32(0, 0x89504e47);
  // "IHDR"
  view.setUint32(12, 0x49484452);
  view.setUint32(16, w);
  view.setUint32(20, h);
  return new Blob([view]);
}
