// A report shows the admin the last messages between the two people, with the media in them. The server can't decrypt
// those by itself: the reporter's phone sends their keys, or the files where no copy is left.
import type { Frame } from '../../src/vocabulary/chat/outbox';
import { DAY_MS } from '../../src/vocabulary/dates/calendar';
import { REPORT_EVIDENCE_UPLOAD_MAX_BYTES } from '../../src/vocabulary/files/mediaFiles';
import { MAX_REPORT_LEN } from '../../src/vocabulary/limits';
import { locateRef } from '../chats/threadFrames';
import type { Concern } from '../concern';
import { text } from '../fields';
import type { Client, Hub } from '../hub';
import { newId } from '../ids';
import { part, type World } from '../world';
import { uploadLink } from './links';
import { liveCopy, type Media, mediaIn } from './mediaRecords';
import { openCopy } from './openCopy';

const MESSAGES_SHOWN = 50;
/** How long unsent media count as evidence, which is how long phones keep them. */
const UNSENT_SHOWN_MS = 7 * DAY_MS;

interface Report {
  readonly id: string;
  readonly by: string;
  readonly userId: string;
  readonly reason: string;
  readonly evidence: Map<string, Evidence>;
}

interface Evidence {
  readonly about: { readonly reportId: string; readonly mediaId: string };
  readonly media: Media;
  /** The id to which the encryption of the upload is bound. */
  readonly uploadId: string;
  upload?: Blob;
  /** Decrypted, for the admin to see. */
  shown?: Blob;
}

export const reportsIn = part((_: World) => new Map<string, Report>());

/** The media of the last messages between the two people, and those unsent lately. */
function mediaBetween({ account }: Client, userId: string, hub: Hub): Media[] {
  const thread = locateRef(account, `dm:${userId}`, hub)?.thread;
  if (!thread) return [];
  const recent = new Set(thread.messages.slice(-MESSAGES_SHOWN).map((m) => m.id));
  const since = hub.world.now() - UNSENT_SHOWN_MS;
  return [...mediaIn(hub.world).values()].filter(
    (media) =>
      media.thread === thread &&
      media.message &&
      (media.deletedAt ? media.deletedAt > since : recent.has(media.message.id)),
  );
}

/** The evidence that a frame is about, if it comes from the person who made the report. */
function evidenceOf({ account }: Client, frame: Frame, hub: Hub): Evidence | undefined {
  const report = reportsIn(hub.world).get(text(frame, 'reportId'));
  return report?.by === account.id ? report.evidence.get(text(frame, 'mediaId')) : undefined;
}

/** Asks the reporter's phone for the evidence that the admin can't see yet. */
function askForEvidence(reporter: Client, { id, evidence }: Report): void {
  const items = [...evidence.values()]
    .filter(({ shown }) => !shown)
    .map(({ media }) => {
      const { kind, mime, bytes, sha256 } = media.item;
      return { mediaId: media.id, senderId: media.ownerId, kind, mime, bytes, sha256 };
    });
  if (items.length) reporter.send({ type: 'report-evidence-req', reportId: id, items });
}

const answer = (from: Client, { about }: Evidence, state: string): void =>
  from.send({ type: 'report-evidence-state', ...about, state });

export const reports: Concern = {
  frames: {
    'report-user'(from, frame, hub) {
      const userId = text(frame, 'userId');
      const media = mediaBetween(from, userId, hub);
      const id = newId();
      const evidence = media.map(
        (one) =>
          [one.id, { about: { reportId: id, mediaId: one.id }, media: one, uploadId: newId() }] as const,
      );
      const report: Report = {
        id,
        by: from.account.id,
        userId,
        reason: text(frame, 'reason').slice(0, MAX_REPORT_LEN),
        evidence: new Map(evidence),
      };
      reportsIn(hub.world).set(id, report);
      askForEvidence(from, report);
    },
    async 'report-evidence-copy'(from, frame, hub) {
      const evidence = evidenceOf(from, frame, hub);
      if (!evidence) return;
      const { media } = evidence;
      const copy = liveCopy(media, hub.world);
      const key = text(frame, 'keyEnvelope');
      const shown = copy && (await openCopy(copy.content, copy.id, key, media.item));
      if (shown) evidence.shown = shown;
      answer(from, evidence, evidence.shown ? 'stored' : 'need-upload');
    },
    'report-evidence-upload-req'(from, frame, hub) {
      const evidence = evidenceOf(from, frame, hub);
      if (!evidence) return;
      const { about, uploadId, media } = evidence;
      if (evidence.shown) return answer(from, evidence, 'stored');
      if (media.item.bytes > REPORT_EVIDENCE_UPLOAD_MAX_BYTES) return answer(from, evidence, 'too-large');
      const { url, headers } = uploadLink(hub.world, media.item.cipherSize, (content) => {
        evidence.upload = content;
        return true;
      });
      from.send({ type: 'report-evidence-grant', ...about, aadId: uploadId, url, headers });
    },
    async 'report-evidence-uploaded'(from, frame, hub) {
      const evidence = evidenceOf(from, frame, hub);
      if (!evidence) return;
      const { upload, uploadId, media } = evidence;
      const shown = upload && (await openCopy(upload, uploadId, text(frame, 'keyEnvelope'), media.item));
      if (shown) evidence.shown = shown;
      answer(from, evidence, evidence.shown ? 'stored' : 'retry');
    },
  },
  welcome(client, { world }) {
    for (const report of reportsIn(world).values()) {
      if (report.by === client.account.id) askForEvidence(client, report);
    }
  },
};
