import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import { REPORT_EVIDENCE_UPLOAD_MAX_BYTES } from '../../vocabulary/files/mediaFiles';
import type { EvidenceHost, MediaUrlAnswer } from '../types';
import { createReportEvidence, EVIDENCE_RETRY_MS, EVIDENCE_SETTLED } from './reportEvidence';

const item = {
  mediaId: 'm',
  sha256: 'a'.repeat(64),
  bytes: 5,
  kind: 'image',
  mime: 'image/webp',
  senderId: 'you',
};
const about = { reportId: 'r', mediaId: 'm' };
const found: MediaUrlAnswer = { ok: true, mediaId: 'm', url: '', expiresAt: 0, keyEnvelope: 'key' };

/** For each type of frame, the server gives these answers in turn. */
function start(url: MediaUrlAnswer, answers: Readonly<Record<string, readonly string[]>> = {}) {
  const clock = createFakeClock();
  const sent: string[] = [];
  const host = {
    readVerified: vi.fn<EvidenceHost['readVerified']>(async () => new Blob(['abcde'])),
    encryptAndPut: vi.fn<EvidenceHost['encryptAndPut']>(async () => 'own key'),
  };
  const engine = createReportEvidence({
    clock,
    host,
    awaitLive: async () => true,
    selfId: () => 'me',
    requestUrl: async () => url,
    send({ type }) {
      const kind = type.slice('report-evidence-'.length);
      const state = answers[kind]?.[sent.filter((one) => one === kind).length];
      sent.push(kind);
      clock.post(() => {
        if (state === 'grant') engine.onGrant({ ...about, aadId: 'x', url: 'https://up', headers: {} });
        else if (state) engine.onState({ ...about, state });
      });
      return true;
    },
  });
  const request = async (fields: object = {}) => {
    engine.onRequest({ reportId: 'r', items: [{ ...item, ...fields }] });
    await clock.advance(0);
  };
  return { clock, sent, host, engine, request };
}

const failed = (reason: 'retry' | 'need-key' | 'expired'): MediaUrlAnswer => ({ ok: false, reason });

test.each<[string, MediaUrlAnswer, Parameters<typeof start>[1], string[]]>([
  ['the server has a copy', found, { copy: ['stored'] }, ['copy']],
  [
    'the server has no copy',
    found,
    { copy: ['need-upload'], 'upload-req': ['grant'], uploaded: ['stored'] },
    ['copy', 'upload-req', 'uploaded'],
  ],
  ['it has expired', failed('expired'), { 'upload-req': ['stored'] }, ['upload-req']],
  ['its key never comes', failed('need-key'), { 'upload-req': ['stored'] }, ['upload-req']],
  ['the server can’t be asked', failed('retry'), {}, []],
  [
    'the server asks for patience for ever',
    found,
    { copy: ['retry', 'retry', 'retry', 'stored'] },
    Array(3).fill('copy'),
  ],
  [
    'the last word gets lost',
    found,
    { copy: ['need-upload'], 'upload-req': ['grant'], uploaded: [] },
    ['copy', 'upload-req', 'uploaded', 'uploaded', 'uploaded'],
  ],
])('evidence when %s', async (_when, url, answers, said) => {
  const { clock, sent, request } = start(url, answers);
  await request();
  await clock.advance(100_000);
  expect(sent).toEqual(said);
});

test('finished evidence is ignored for an hour, and unfinished evidence is taken up again at once', async () => {
  const { clock, sent, request } = start(found, { copy: ['busy', 'stored', 'stored'] });
  await request();
  await request();
  await request();
  expect(sent).toHaveLength(2);
  await clock.advance(EVIDENCE_SETTLED.lifeMs);
  await request();
  expect(sent).toHaveLength(3);
});

test('a file that is too large is never read, and invalid items are skipped', async () => {
  const { sent, host, request } = start(failed('expired'), { 'upload-req': ['stored', 'stored'] });
  await request({ bytes: REPORT_EVIDENCE_UPLOAD_MAX_BYTES + 1 });
  expect(host.readVerified).not.toHaveBeenCalled();
  for (const odd of [{ bytes: 0 }, { bytes: 1.5 }, { sha256: 'A'.repeat(64) }, { kind: 'voice' }]) {
    await request({ mediaId: 'odd', ...odd });
  }
  expect(sent).toEqual([]);
  await request({ mediaId: 'm2', bytes: REPORT_EVIDENCE_UPLOAD_MAX_BYTES });
  expect(sent).toEqual(['upload-req']);
});

test('nothing of one account’s reports goes out in the next', async () => {
  const { clock, sent, engine, request } = start(found, { copy: ['retry', 'stored'] });
  await request();
  engine.reset();
  await clock.advance(EVIDENCE_RETRY_MS);
  expect(sent).toEqual(['copy']);
  await request();
  expect(sent).toEqual(['copy', 'copy']);
});
