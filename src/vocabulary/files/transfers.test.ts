import { expect, test } from 'vitest';
import {
  indexByUser,
  mergeRecord,
  patchTransfer,
  pruneTransfers,
  recordToView,
  type TransferPhase,
  type TransferRecord,
  type TransferView,
  transferActions,
  transferStatusLabel,
} from './transfers';

const record = (state: TransferPhase, more: Partial<TransferRecord> = {}): TransferRecord => ({
  transferId: 't',
  fromUserId: 'bo',
  toUserId: 'me',
  name: 'a.txt',
  size: 9,
  mime: 'text/plain',
  mode: 'relay',
  state,
  ts: 1,
  ...more,
});
const viewsWith = (phase: TransferPhase, progress: number, more: Partial<TransferView> = {}) =>
  new Map([['t', { ...recordToView(record(phase), 'me'), progress, sha256: 'abc', ...more }]]);

test('a server record moves a transfer forward, never back', () => {
  const cases: [old: TransferPhase, record: TransferPhase, phase: TransferPhase, progress: number][] = [
    ['transferring', 'offered', 'transferring', 0.4],
    ['offered', 'ready', 'ready', 0.4],
    ['uploading', 'ready', 'ready', 0.4],
    ['ready', 'uploading', 'ready', 0.4],
    ['downloading', 'ready', 'downloading', 0.4],
    ['downloading', 'failed', 'failed', 0.4],
    ['downloading', 'delivered', 'delivered', 1],
    ['downloading', 'declined', 'declined', 1],
    ['cancelled', 'ready', 'cancelled', 1],
  ];
  for (const [old, state, phase, progress] of cases) {
    const merged = mergeRecord(viewsWith(old, 0.4), record(state), 'me').get('t');
    expect(merged, `${old} + ${state}`).toMatchObject({ phase, progress, sha256: 'abc' });
  }
  const same = viewsWith('offered', 0);
  expect(mergeRecord(same, record('offered'), 'me')).toBe(same);
  expect(mergeRecord(new Map(), record('declined'), 'me').get('t')?.progress).toBe(0);
});

test('a finished transfer is not reopened by late progress; a failed one only on purpose', () => {
  const cancelled = viewsWith('cancelled', 0.2);
  expect(patchTransfer(cancelled, 't', { progress: 0.7 })).toBe(cancelled);
  expect(patchTransfer(cancelled, 'other', { progress: 0.7 })).toBe(cancelled);
  const revived = { phase: 'connecting', progress: 0, error: 'x' } as const;
  expect(patchTransfer(cancelled, 't', revived, { allowRevive: true }).get('t')).toMatchObject({
    phase: 'cancelled',
    progress: 0.2,
    error: 'x',
  });
  const failed = viewsWith('failed', 0.2);
  expect(patchTransfer(failed, 't', revived).get('t')?.phase).toBe('failed');
  expect(patchTransfer(failed, 't', revived, { allowRevive: true }).get('t')).toMatchObject(revived);
  expect(patchTransfer(viewsWith('completed', 1), 't', { phase: 'delivered' }).get('t')?.phase).toBe(
    'delivered',
  );
});

test('transfers are listed by person in order of time, without superseded ones', () => {
  const view = (transferId: string, ts: number, more: Partial<TransferView> = {}) =>
    [transferId, { ...recordToView(record('ready', { transferId, ts }), 'me'), ...more }] as const;
  const views = new Map([
    view('late', 5),
    view('early', 2),
    view('gone', 3, { superseded: true }),
    view('other', 1, { otherUserId: 'cy' }),
  ]);
  const ids = [...indexByUser(views)].map(([user, list]) => [user, list.map((v) => v.transferId)]);
  expect(ids).toEqual([
    ['bo', ['early', 'late']],
    ['cy', ['other']],
  ]);
  expect(pruneTransfers(views, new Set(['bo', 'cy']))).toBe(views);
  expect([...pruneTransfers(views, new Set(['cy'])).keys()]).toEqual(['other']);
});

test('a row offers what can be done with the transfer here', () => {
  const offered = (...args: Parameters<typeof transferActions>) =>
    Object.entries(transferActions(...args)).flatMap(([action, on]) => (on ? [action] : []));
  const running = { holdsFile: false, running: true };
  expect(offered('offered', 'incoming', 'relay', running)).toEqual(['decline']);
  expect(offered('offered', 'incoming', 'p2p', running)).toEqual(['accept', 'decline']);
  expect(offered('ready', 'outgoing', 'relay', running)).toEqual(['cancel']);
  expect(offered('uploading', 'outgoing', 'relay', running)).toEqual(['cancel', 'progress']);
  // The upload was interrupted by a restart of the app. A direct transfer leaves nothing on the server to cancel.
  expect(offered('uploading', 'outgoing', 'relay', { ...running, running: false })).toEqual(['cancel']);
  expect(offered('transferring', 'outgoing', 'p2p', { ...running, running: false })).toEqual([]);
  expect(offered('failed', 'outgoing', 'relay', running)).toEqual([]);
  expect(offered('delivered', 'incoming', 'p2p', { holdsFile: true, running: false })).toEqual(['reveal']);
  expect(transferStatusLabel('constructor' as TransferPhase, 'incoming', 'p2p')).toBeUndefined();
});
