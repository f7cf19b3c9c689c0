// Numbers and QR codes with which two people make sure that nobody sits between them, and fingerprints of
// devices.
import { sha256, sha512 } from '../../platform/crypto/crypto';
import { type Bytes, b64u, compareBytes, concat, fromB64, lp, utf8 } from '../bytes';
import { demand } from '../errors';
import { inStretches, type Pacing } from '../inStretches';
import { isSecretUserId } from '../labels';

export const LABEL_SAFETY = 'pq-safety-v3';
export const LABEL_FINGERPRINT = 'pq-fpr-v1';
/** Makes it costly to search for a key with a look-alike number. */
export const SAFETY_ITERATIONS = 5200;
export const SAFETY_QR_PREFIX = 'rozerivu-safety:3:';
export const SAFETY_SCAN_QR_PREFIX = 'rozerivu-safety:4:';

const DIGEST_BYTES = 30;
const FINGERPRINT_BYTES = 20;
const BLOCK_BYTES = 5;

export interface SafetyParty {
  readonly userId: string;
  readonly aikPub: string;
}

/** Most cached digests, two for each chat: a number is shown, compared and asked about in turn. */
const DIGESTS_MAX = 32;
const digests = new Map<string, Bytes>();

const ROUNDS_A_STEP = 100;

function* digestSteps({ userId, aikPub }: SafetyParty): Generator<void, Bytes> {
  demand(isSecretUserId(userId), 'bad-input', 'safety number party');
  const key = fromB64(aikPub, 32, 'aikPub');
  const name = `${userId}\n${aikPub}`;
  const known = digests.get(name);
  if (known) return known;
  // Each round hashes the previous hash followed by the key, so the key is written only once.
  const round = concat(sha512(concat(lp(LABEL_SAFETY), lp(userId), key)), key);
  for (let i = 0; i < SAFETY_ITERATIONS; i++) {
    round.set(sha512(round));
    if (i % ROUNDS_A_STEP === 0) yield;
  }
  const digest = round.slice(0, DIGEST_BYTES);
  if (digests.size >= DIGESTS_MAX) digests.delete(digests.keys().next().value!);
  digests.set(name, digest);
  return digest;
}

function partyDigest(party: SafetyParty): Bytes {
  const steps = digestSteps(party);
  let step = steps.next();
  while (!step.done) step = steps.next();
  return step.value;
}

/** Does the costly part of a safety number ahead, in short stretches; `safetyNumber` is quick after that. */
export async function safetyAhead(parties: readonly SafetyParty[], clock: Pacing): Promise<void> {
  for (const party of parties) await inStretches(digestSteps(party), clock);
}

/** The digests in an order that both sides agree on. */
function partyDigests(a: SafetyParty, b: SafetyParty): readonly [Bytes, Bytes] {
  demand(a.userId !== b.userId, 'bad-input', 'safety number parties');
  const [first, second] = compareBytes(utf8(a.userId), utf8(b.userId)) < 0 ? [a, b] : [b, a];
  return [partyDigest(first), partyDigest(second)];
}

/** Five decimal digits for every five bytes. */
function digitGroups(bytes: Uint8Array): string[] {
  const groups: string[] = [];
  for (let at = 0; at + BLOCK_BYTES <= bytes.length; at += BLOCK_BYTES) {
    const value = bytes.subarray(at, at + BLOCK_BYTES).reduce((sum, byte) => sum * 256 + byte, 0);
    groups.push(String(value % 100_000).padStart(5, '0'));
  }
  return groups;
}

/** Twelve groups of five digits, the same for both people. */
export function safetyNumber(a: SafetyParty, b: SafetyParty): string[] {
  const [first, second] = partyDigests(a, b).map(digitGroups);
  return first!.flatMap((group, i) => [group, second![i]!]);
}

const digestsText = (a: SafetyParty, b: SafetyParty): string => b64u(concat(...partyDigests(a, b)));

/** Rules out other texts before anything costly is hashed. */
const startsWith = (text: unknown, prefix: string): text is string =>
  typeof text === 'string' && text.startsWith(prefix);

export const safetyQr = (a: SafetyParty, b: SafetyParty): string => SAFETY_QR_PREFIX + digestsText(a, b);

export const safetyQrMatches = (text: unknown, a: SafetyParty, b: SafetyParty): boolean =>
  startsWith(text, SAFETY_QR_PREFIX) && text === safetyQr(a, b);

/** The code that `self` shows to `peer`. It names the one who shows it, so nobody can match their own code. */
export const safetyScanQr = (self: SafetyParty, peer: SafetyParty): string =>
  `${SAFETY_SCAN_QR_PREFIX}${self.userId}:${digestsText(self, peer)}`;

/** Whether the text that `self` scanned is the code that `peer` shows. */
export const safetyScanQrMatches = (text: unknown, self: SafetyParty, peer: SafetyParty): boolean =>
  startsWith(text, `${SAFETY_SCAN_QR_PREFIX}${peer.userId}:`) && text === safetyScanQr(peer, self);

/** Four groups of five digits. */
export const deviceFingerprint = (edPub: string): string[] =>
  digitGroups(
    sha256(concat(lp(LABEL_FINGERPRINT), fromB64(edPub, 32, 'edPub'))).subarray(0, FINGERPRINT_BYTES),
  );
