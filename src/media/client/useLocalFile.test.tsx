import { Image } from 'react-native';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { systemClock } from '../../platform/clock';
import { createMemoryFolder } from '../../platform/doubles/files';
import { useFileAddress } from '../../state/hooks/useFileAddress';
import type { Attachment } from '../../vocabulary/files/media';
import { createMediaStore } from '../store/mediaStore';
import { useLocalFile } from './useLocalFile';

const picture: Attachment = {
  mediaId: 'a',
  kind: 'image',
  mime: 'image/png',
  name: '',
  bytes: 1,
  sha256: '',
};

const draw = (color: string) => {
  const canvas = new OffscreenCanvas(4, 3);
  const context = canvas.getContext('2d')!;
  context.fillStyle = color;
  context.fillRect(0, 0, 4, 3);
  return canvas.convertToBlob({ type: 'image/webp' });
};

const folder = createMemoryFolder();
const store = createMediaStore({ media: () => folder, clock: systemClock });
const client = {
  subscribe: store.subscribe,
  isLocal: () => store.hasLocal(picture, 'received'),
  fileOf: () => store.localFile(picture, 'received'),
};

function Tile() {
  const address = useFileAddress(useLocalFile(client, picture, 'ann'));
  return address ? <Image source={{ uri: address }} /> : null;
}

test('a picture shows as soon as it is on this device, and no longer', async () => {
  const { container } = await render(<Tile />);
  const shown = () => container.querySelector('img');
  expect(shown()).toBeNull();
  await store.intake().put(picture, await draw('red'), 'received');
  await expect.poll(() => shown()?.naturalWidth).toBe(4);
  const { src } = shown()!;
  await store.deleteLocal(picture);
  await expect.poll(shown).toBeNull();
  await expect(fetch(src)).rejects.toThrow();
});
