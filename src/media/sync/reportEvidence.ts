// After a report the server asks the reporter's phone for the media of the conversation: for the keys of the copies it
// still has, or else for the files themselves. One item at a time, keys first.

import type { Send, SentBy } from '../../gateway/line/sentFrames';
import { Waiters } from '../../gateway/line/waiters';
import { type Clock, pause } from '../../platform/clock';
import { log } from '../../platform/log';
import {
  isSha256,
  MEDIA_ID_RE,
  mediaOriginFor,
  REPORT_EVIDENCE_UPLOAD_MAX_BYTES,
} from '../../vocabulary/files/mediaFiles';
import { given } from '../../vocabulary/given';
import type { mediaSends } from '../sends';
import type { EvidenceHost, MediaUrlAnswer } from '../types';
import type { MediaFrames } from './mediaFrames';
import { createRecents } from './recents';

export const EVIDENCE_RETRY_MS = 3000;
const RETRIES = 2;
/**
 * How many finished items are remembered, and for how long: they are ignored meanwhile, however often the server asks.
 */
export const EVIDENCE_SETTLED = { most: 512, lifeMs: 3_600_000 };
const KINDS = ['image', 'video', 'file'];

type EvidenceItem = MediaFrames['report-evidence-req']['items'][number];
type Grant = MediaFrames['report-evidence-grant'];

interface Entry {
  readonly reportId: string;
  readonly item: EvidenceItem;
  /** "copy" sends the key of the server's copy; "upload" sends this phone's own file, where that isn't enough. */
  readonly stage: 'copy' | 'upload';
  readonly tries: number;
}

/** The entry's next step; "settled" when there is nothing more to do, "dropped" when the server may ask anew. */
type Step = Entry | 'settled' | 'dropped';
type EvidenceQuestion = `report-evidence-${'copy' | 'upload-req' | 'uploaded'}`;
type Answer = { readonly grant: Grant } | { readonly state: string } | null;

interface ReportEvidenceOptions {
  readonly send: Send<typeof mediaSends>;
  readonly awaitLive: (ms: number) => Promise<boolean>;
  readonly clock: Clock;
  readonly host: EvidenceHost;
  readonly selfId: () => string | null;
  readonly requestUrl: (mediaId: string) => Promise<MediaUrlAnswer>;
}

const evidenceItemUsable = ({ mediaId, sha256, bytes, kind }: EvidenceItem): boolean =>
  MEDIA_ID_RE.test(mediaId) &&
  isSha256(sha256) &&
  Number.isSafeInteger(bytes) &&
  bytes > 0 &&
  KINDS.includes(kind);

const keyOf = (reportId: string, mediaId: string): string => `${reportId} ${mediaId}`;
const keyOfEntry = ({ reportId, item }: Entry): string => keyOf(reportId, item.mediaId);

const again = (entry: Entry): Step =>
  entry.tries < RETRIES ? { ...entry, tries: entry.tries + 1 } : 'dropped';

export function createReportEvidence(options: ReportEvidenceOptions) {
  const { send, awaitLive, clock, host, selfId, requestUrl } = options;
  const questions = new Waiters<Answer, SentBy<typeof mediaSends>>({ send, awaitLive, clock });
  const settled = createRecents<true>(clock, EVIDENCE_SETTLED);
  let entries: Entry[] = [];
  /** The key of the item that is being handled, or waits for its retry. */
  let active: string | null = null;
  let life = 0;

  const ask = (entry: Entry, type: EvidenceQuestion, fields: object = {}): Promise<Answer> =>
    questions.ask(keyOfEntry(entry), {
      frame: { type, reportId: entry.reportId, mediaId: entry.item.mediaId, ...fields },
      offline: null,
    });

  async function giveKey(entry: Entry): Promise<Step> {
    const upload: Entry = { ...entry, stage: 'upload', tries: 0 };
    const url = await requestUrl(entry.item.mediaId);
    if (!url.ok) {
      if (url.reason === 'retry') return again(entry);
      const mayCome = url.reason === 'need-key' || url.reason === 'requested';
      return mayCome && entry.tries < RETRIES ? again(entry) : upload;
    }
    const { keyEnvelope, servedAs } = url;
    const answer = await ask(entry, 'report-evidence-copy', given({ keyEnvelope, servedAs }));
    if (!answer || 'grant' in answer) return 'dropped';
    return answer.state === 'need-upload' ? upload : stepAfter(answer.state, entry);
  }

  const stepAfter = (state: string, entry: Entry): Step =>
    state === 'retry' ? again(entry) : state === 'busy' ? 'dropped' : 'settled';

  async function upload(entry: Entry): Promise<Step> {
    const begun = life;
    const { item } = entry;
    if (item.bytes > REPORT_EVIDENCE_UPLOAD_MAX_BYTES) return 'settled';
    const contents = await host.readVerified({ ...item, origin: mediaOriginFor(item.senderId, selfId()) });
    if (contents === 'defer' || begun !== life) return 'dropped';
    if (!contents) return 'settled';
    const answer = await ask(entry, 'report-evidence-upload-req');
    if (!answer || begun !== life) return 'dropped';
    if ('state' in answer) return stepAfter(answer.state, entry);
    const keyEnvelope = await host.encryptAndPut(contents, answer.grant.aadId, answer.grant);
    return keyEnvelope ? confirm(entry, keyEnvelope, begun) : 'dropped';
  }

  async function confirm(entry: Entry, keyEnvelope: string, begun: number): Promise<Step> {
    for (let tries = 0; begun === life; tries++) {
      const answer = await ask(entry, 'report-evidence-uploaded', { keyEnvelope });
      if (begun !== life) break;
      if (answer && 'state' in answer && answer.state !== 'retry') return stepAfter(answer.state, entry);
      if (tries === RETRIES) break;
      await pause(clock, EVIDENCE_RETRY_MS);
    }
    return 'dropped';
  }

  async function work(): Promise<void> {
    const begun = life;
    while (begun === life) {
      const entry = entries.find(({ stage }) => stage === 'copy') ?? entries[0];
      if (!entry) break;
      entries = entries.filter((one) => one !== entry);
      active = keyOfEntry(entry);
      const next = await (entry.stage === 'copy' ? giveKey(entry) : upload(entry)).catch((error): Step => {
        log.warn('[evidence] item failed:', error);
        return 'dropped';
      });
      if (begun !== life) return;
      if (next === 'settled') settled.set(active, true);
      if (typeof next === 'string') continue;
      if (next.tries > 0) await pause(clock, EVIDENCE_RETRY_MS);
      if (begun === life) entries = [...entries, next];
    }
    if (begun === life) active = null;
  }

  return {
    onRequest({ reportId, items }: MediaFrames['report-evidence-req']): void {
      const waiting = new Set([active, ...entries.map(keyOfEntry)]);
      for (const item of items.filter(evidenceItemUsable)) {
        const key = keyOf(reportId, item.mediaId);
        if (waiting.has(key) || settled.get(key)) continue;
        waiting.add(key);
        entries.push({ reportId, item, stage: 'copy', tries: 0 });
      }
      if (active === null && entries.length > 0) void work();
    },
    onGrant: (grant: Grant) => void questions.end(keyOf(grant.reportId, grant.mediaId), { grant }),
    onState: ({ reportId, mediaId, state }: MediaFrames['report-evidence-state']) =>
      void questions.end(keyOf(reportId, mediaId), { state }),
    /** The server asks again for what it still needs. */
    onAuthOk(): void {
      entries = [];
      questions.endAll(null);
    },
    reset(): void {
      life++;
      active = null;
      entries = [];
      settled.clear();
      questions.endAll(null);
    },
  };
}
