import { expect, test } from 'vitest';
import type { Attachment } from '../files/media';
import type { RetentionPick } from '../files/retention';
import {
  type ForwardPlanInput,
  forwardImagesNote,
  forwardPick,
  forwardUploadFailedText,
  forwardUploadRetryable,
  planForwardMedia,
} from './forwarding';

const att = (mediaId: string, retention?: string): Attachment => ({
  mediaId,
  kind: 'image',
  mime: 'image/png',
  name: '',
  bytes: 1,
  sha256: '',
  retention: retention as RetentionPick,
});

/** Media whose id begins with "slow" are still loading, with "broken" fail to load. */
async function plan(attachments: Attachment[], more: Partial<ForwardPlanInput<string>> = {}) {
  const loaded: string[] = [];
  const result = await planForwardMedia<string>({
    attachments,
    tiered: true,
    choice: '30d',
    waiting: 'wait',
    load: async ({ mediaId }) => {
      loaded.push(mediaId);
      if (mediaId.startsWith('broken')) throw new Error('disk');
      if (mediaId.startsWith('slow')) return { outcome: 'need-key' };
      return { outcome: 'ready', item: `up-${mediaId}` };
    },
    ...more,
  });
  return { loaded, result };
}

test('attachments that the target can’t keep are left behind unloaded', async () => {
  const blocked = await plan([att('a', '1d')], { tiered: false });
  expect(blocked).toMatchObject({
    loaded: [],
    result: { kind: 'go', items: [], dropped: 1, oneDayBlocked: 1 },
  });

  const both = [att('a', 'direct'), att('b', '30d'), att('c', '7d')];
  const direct = await plan(both, { direct: true });
  expect(direct.loaded).toEqual(['a', 'b']);
  expect(direct.result).toMatchObject({ items: ['up-a', 'up-b'], dropped: 1, retention: 'direct' });
  const tiered = await plan(both);
  expect(tiered.result).toMatchObject({ items: ['up-b'], carried: [both[1]], dropped: 2, retention: '30d' });
});

test('attachments still loading hold the forward up, or are left behind when asked', async () => {
  const three = [att('a'), att('slow'), att('broken')];
  expect((await plan(three)).result).toEqual({ kind: 'wait', waiting: 2, ready: 1 });
  expect((await plan(three, { waiting: 'skip' })).result).toMatchObject({
    kind: 'go',
    items: ['up-a'],
    dropped: 2,
  });
});

test('one attachment kept for a day makes the whole forward so', () => {
  const target = { tiered: true, direct: false, carriesDirect: false, oneDay: false };
  expect(forwardPick({ ...target, oneDay: true, choice: '30d' })).toBe('1d');
  expect(forwardPick({ ...target, choice: 'direct' })).toBe('30d');
  expect(forwardPick(target)).toBeUndefined();
  expect(forwardPick({ ...target, tiered: false, choice: '30d' })).toBeUndefined();
});

test('the person is told what does not travel and why', () => {
  const note = { carries: false, priorDropped: 0, attachments: 3 };
  expect(forwardImagesNote(note)).toContain('The 3 attachments');
  expect(forwardImagesNote({ ...note, carries: true })).toBeUndefined();
  expect(forwardUploadRetryable({ reason: 'too-large' })).toBe(false);
  expect(forwardUploadRetryable({ reason: 'rate' })).toBe(true);
  const text = forwardUploadFailedText({ reason: 'quota', usedBytes: 1, quotaBytes: 2 }, String);
  expect(text).toContain('is full (1 of 2 used). Remove older');
});
