import { expect, test } from 'vitest';
import type { SecretRun } from '../../../secretchat/sync/syncState';
import {
  noteWaiting,
  pickApprovalSheet,
  scanAgainFits,
  type ToldWaiting,
  waitingHint,
} from './approvalSheets';
import { type ApprovalQuestion, askOnApprovalSurface, mountApprovalSurface } from './approvalSurface';
import { secretRunText } from './runText';

const request = {
  kind: 'approve',
  label: 'Tablet',
  platform: 'android',
  fingerprint: [],
  own: [],
  via: 'scan',
} as const;
const device = { fromSession: 's', sdId: 'd', label: '', platform: 'android', expiresAt: 100 };

test('every question gets an answer: by the person, a newer question, or the end of the screen', async () => {
  expect(askOnApprovalSurface(request)).toBeNull();
  const shown: (ApprovalQuestion | null)[] = [];
  const surface = () => ({
    ask: (question: ApprovalQuestion | null) => void shown.push(question),
    scan() {},
  });
  const unmountOld = mountApprovalSurface(surface());
  const first = askOnApprovalSurface(request);
  const second = askOnApprovalSurface(request);
  expect(await first).toBe(false);
  const unmount = mountApprovalSurface(surface());
  unmountOld();
  shown.at(-1)!.answer(true);
  shown[0]!.answer(false);
  expect(await second).toBe(true);
  expect(shown.at(-1)).toBeNull();
  const third = askOnApprovalSurface(request);
  unmount();
  expect(await third).toBe(false);
});

test('of several sheets, the most urgent one is shown', () => {
  const question = { request, id: 1, answer() {} };
  const asking = { role: 'approver', phase: 'asking' } as const;
  const sending = { role: 'approver', phase: 'sending' } as const;
  const all = {
    scanning: false,
    question,
    busy: true,
    run: asking,
    closedRun: null,
    scanError: 'x',
    hint: device,
  };
  const kinds = [
    all,
    { ...all, scanning: true },
    { ...all, run: sending },
    { ...all, busy: false, run: sending },
    { ...all, busy: false, run: sending, closedRun: sending },
    { ...all, busy: false, run: { role: 'newcomer', phase: 'showing' } as const, scanError: null },
    { ...all, busy: false, run: null, scanError: null, hint: null },
  ].map((state) => pickApprovalSheet(state)?.kind);
  expect(kinds).toEqual(['question', undefined, 'starting', 'run', 'error', 'hint', undefined]);
});

test('a waiting device is announced once for as long as it waits', () => {
  const told: ToldWaiting = new Map();
  const until = (expiresAt: number) => ({ ...device, expiresAt });
  const news = [
    [100, 1],
    [200, 50],
    [250, 150],
    [400, 300],
  ].map(([expiresAt, now]) => noteWaiting(told, until(expiresAt!), now!));
  expect(news).toEqual([true, false, false, true]);
  expect(waitingHint([until(10), until(20)], true, 10)).toEqual(until(20));
  expect(waitingHint([until(20)], false, 10)).toBeNull();
});

test('a run that stopped says why, and offers another scan only before the keys went out', () => {
  const failed = (reason?: string): SecretRun => ({ role: 'approver', phase: 'failed', reason });
  const cases = [
    [failed('timed-out'), 'It took longer than a minute, so it stopped. Start again.', true],
    [{ ...failed('timed-out'), unanswered: true } as SecretRun, expect.stringContaining('Check it on'), true],
    [failed(), 'It didn’t finish. Start again.', true],
    [{ role: 'approver', phase: 'failed', pair: true }, 'It didn’t finish. Start again.', false],
    [failed('unlisted:stale'), expect.stringContaining('couldn’t be added to your devices'), false],
    [{ role: 'approver', phase: 'refused', reason: 'full' }, expect.stringContaining('(16)'), false],
    [{ role: 'approver', phase: 'sending' }, undefined, false],
  ] as const;
  for (const [run, detail, again] of cases) {
    expect([secretRunText(run).detail, scanAgainFits(run)]).toEqual([detail, again]);
  }
});
