import { expect, test, vi } from 'vitest';
import { createFakeAppState } from '../../platform/doubles/appState';
import type { HeldItem } from '../types';
import { createHeldCopies } from './heldCopies';

const item: HeldItem = {
  mediaId: 'm',
  kind: 'image',
  mime: 'image/webp',
  sha256: 'sum',
  bytes: 5,
  origin: 'own',
};
const grant = { url: 'https://up', headers: {} };

test('copies are checked and uploaded in the foreground only, and only when they are the very same file', async () => {
  const appState = createFakeAppState('background');
  const localFile = vi.fn(async () => new Blob(['abcde']));
  let sum = 'sum';
  let status = 200;
  const discard = vi.fn(async () => {});
  const { holder, evidence } = createHeldCopies({
    store: { ready: Promise.resolve(), localFile, evidenceFile: async () => null },
    io: {
      hashFile: async () => sum,
      encryptToFile: async (cipher) => ({ cipher, keyEnvelope: 'key', discard }),
      putCipher: async () => status,
    },
    appState,
    whenIdle: async () => {},
  });
  const serve = () => holder.encryptAndPut('r', item, grant);
  expect([await holder.has(item), await serve(), await evidence.readVerified(item)]).toEqual(
    Array(3).fill('defer'),
  );
  expect(localFile).not.toHaveBeenCalled();

  const resume = vi.fn();
  holder.onServable?.(resume);
  appState.become('active');
  expect(resume).toHaveBeenCalledOnce();
  expect([await holder.has(item), await serve(), await evidence.readVerified(item)]).toEqual([
    true,
    { keyEnvelope: 'key' },
    null,
  ]);
  status = 403;
  expect([await serve(), await evidence.encryptAndPut(new Blob(), 'x', grant)]).toEqual(['defer', null]);
  expect(discard).toHaveBeenCalledTimes(3);
  sum = 'other';
  expect([await holder.has(item), await serve()]).toEqual([false, null]);
  localFile.mockRejectedValue(new Error('The disk is busy'));
  expect(await holder.has(item)).toBe('defer');
});
