import { expect, test, vi } from 'vitest';
import type { OpenOutcome } from '../platform/storage/saveAndShare';
import {
  type AvatarRefusal,
  avatarActions,
  dmFilesWith,
  type FileSendRefusal,
  type MobileFiles,
} from './refusals';

test('only files and profile pictures that fail show a notice', async () => {
  const showNotice = vi.fn();
  const outcome: {
    file: FileSendRefusal | null;
    avatar: AvatarRefusal | null;
    opens: OpenOutcome | null;
  } = {
    file: null,
    avatar: null,
    opens: 'opened',
  };
  let holdsFile = true;
  const files = {
    transfersWith: () => [],
    sendFile: async () => outcome.file,
    maxBytes: () => 10 * 1024 ** 2,
    open: async () => outcome.opens,
    holdsFile: () => holdsFile,
    saveToDevice: async () => null,
  } as unknown as MobileFiles;
  const avatar = { busy: false, setAvatar: async () => outcome.avatar, clearAvatar() {} };
  const tryAll = async () => {
    const dm = dmFilesWith('ann', files, showNotice);
    await dm.onSend();
    await dm.onOpen('t');
    await dm.onSaveToDevice('t');
    await avatarActions(avatar, showNotice).onChange(async () => null);
  };
  await tryAll();
  expect(showNotice).not.toHaveBeenCalled();
  Object.assign(outcome, { file: 'too-large', avatar: 'expired', opens: null });
  await tryAll();
  expect(showNotice.mock.calls.flat()).toEqual([
    'Files must be under 10 MB to send from a phone.',
    'No app on this phone can open that file.',
    'That took too long — try again.',
  ]);
  Object.assign(outcome, { opens: 'saved' });
  await dmFilesWith('ann', files, showNotice).onOpen('t');
  expect(showNotice).toHaveBeenLastCalledWith('Saved to your device.');
  Object.assign(outcome, { opens: null });
  holdsFile = false;
  await dmFilesWith('ann', files, showNotice).onOpen('t');
  expect(showNotice).toHaveBeenLastCalledWith("That file isn't on this phone any more.");
});
