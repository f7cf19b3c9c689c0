import { type HkBundle, hkFromSecret, sealHkBundle } from '../src/e2e/devices/hiddenKeys';
import {
  emptyKeychain,
  heldHkIds,
  pausingLoopSteps,
  setCurrent,
  toNextRequest,
} from '../src/e2e/devices/keychain';
import { deviceV2 } from '../src/e2e/doubles/accounts';
import { inStretches } from '../src/e2e/inStretches';
import { SECRET_HK_BUNDLE_KEYS_MAX } from '../src/e2e/limits';
import { systemClock } from '../src/platform/clock';
import { randomBytes } from '../src/platform/crypto/crypto';
import {
  ed25519Public,
  ed25519Sign,
  ed25519Verify,
  x25519Public,
  x25519Shared,
} from '../src/platform/crypto/curves';
import { read, type Sent, write } from '../src/secretchat/vault/doubles/messages';
import { createPhones, type Phone, type Phones } from '../src/secretchat/vault/doubles/phones';
import { saveRecoveryKey } from '../src/secretchat/vault/doubles/restoring';
import { type Figure, longestBlock } from './measure';
import { worked } from './worked';

const BLOCKED_MAX_MS = 50;
const WHOLE_MAX = 1.3;

interface Piece {
  readonly work: () => Promise<void>;
  /** The same curve operations without anything else. */
  readonly bare: () => void;
}

/**
 * The quickest piece counts, for the work as for its curve operations: whatever else the machine does can only make a
 * piece slower.
 */
async function figures(name: string, pieces: Iterable<Piece> | AsyncIterable<Piece>): Promise<Figure[]> {
  const times: { readonly whole: number; readonly curves: number; readonly blocked: number }[] = [];
  for await (const { work, bare } of pieces) {
    const begun = worked();
    const blocked = await longestBlock(work);
    const whole = worked() - begun;
    bare();
    times.push({ whole, blocked, curves: worked() - begun - whole });
  }
  const whole = Math.min(...times.map((time) => time.whole));
  const curves = Math.min(...times.map((time) => time.curves));
  const blocked = times.map((time) => time.blocked).sort((a, b) => a - b)[times.length >> 1]!;
  return [
    {
      name: `${name}: the longest time that the thread is blocked, against ${BLOCKED_MAX_MS} ms`,
      ratio: blocked / BLOCKED_MAX_MS,
      limit: 1,
      measured: `${blocked.toFixed(1)} ms`,
    },
    {
      name: `${name}: against the bare curve operations`,
      ratio: whole / curves,
      limit: WHOLE_MAX,
      measured: `${whole.toFixed(0)} ms against ${curves.toFixed(0)} ms`,
    },
  ];
}

const [edSk, xSk, text] = [randomBytes(32), randomBytes(32), randomBytes(600)];
const [edPub, xPub, sig] = [ed25519Public(edSk), x25519Public(xSk), ed25519Sign(edSk, text)];

const verifyTimes = (count: number): void => {
  for (let i = 0; i < count; i++) ed25519Verify(sig, text, edPub);
};

const EPOCHS = 200;
const MESSAGES = 1000;
const MESSAGES_A_PIECE = 25;
const ROUNDS = 9;

async function* rosters({ phone }: Phones, ana: Phone): AsyncGenerator<Piece> {
  for (let epoch = 2; epoch < EPOCHS; epoch++) await saveRecoveryKey(ana);
  for (let round = 0; round < ROUNDS; round++) {
    const friend = phone(`friend${round}`);
    await friend.setUp();
    const work = async () => {
      const pin = await friend.follow('ana');
      if (pin?.epoch !== EPOCHS || pin.tampered) throw new Error('The chain was not walked');
    };
    yield { work, bare: () => verifyTimes(EPOCHS) };
  }
}

async function* messages(ana: Phone, ben: Phone): AsyncGenerator<Piece> {
  await ana.follow('ben');
  await ben.follow('ana');
  for (let at = 0; at < MESSAGES; at += MESSAGES_A_PIECE) {
    const sent: Sent[] = [];
    for (let i = 0; i < MESSAGES_A_PIECE; i++) sent.push(await write(ana, 'ben', 'Hello', Date.now()));
    const work = async () => {
      for (const message of sent) {
        if ((await read(ben, 'ana', message)) !== 'Hello') throw new Error('A message did not open');
        await new Promise((done) => setImmediate(done));
      }
    };
    const bare = () => {
      verifyTimes(MESSAGES_A_PIECE);
      for (let i = 0; i < MESSAGES_A_PIECE; i++) {
        x25519Public(xSk);
        x25519Shared(xSk, xPub);
      }
    };
    yield { work, bare };
  }
}

const KEYS = 5000;

function* hiddenKeys(): Generator<Piece> {
  const head = randomBytes(32);
  const { hkId, hkPub } = hkFromSecret(head);
  const keys = Array.from({ length: KEYS }, () => {
    const sk = randomBytes(32);
    return { hkId: hkFromSecret(sk).hkId, sk };
  });
  const { sdId } = deviceV2(2);
  const bundles: HkBundle[] = [];
  for (let at = 0; at < KEYS; at += SECRET_HK_BUNDLE_KEYS_MAX) {
    const some = keys.slice(at, at + SECRET_HK_BUNDLE_KEYS_MAX);
    bundles.push({ bundle: sealHkBundle(some, 'ana', hkPub, sdId), madeBySdId: sdId });
  }
  const context = {
    userId: 'ana',
    mySdId: deviceV2(1).sdId,
    head: { hkId, hkPub },
    canPut: false,
    listing: { order: [...keys.map((key) => key.hkId), hkId], complete: true },
  };
  const open = async () => {
    const steps = pausingLoopSteps(setCurrent(emptyKeychain(), head), context);
    const answers = { retained: { retained: [{ hkId, makers: [sdId] }] }, bundles, put: null };
    let answer: unknown;
    for (;;) {
      const next = await inStretches(toNextRequest(steps, answer), systemClock);
      if ('ask' in next) answer = answers[next.ask.kind];
      else if (heldHkIds(next.result.keychain).length === KEYS + 1) return;
      else throw new Error('Keys are missing');
    }
  };
  const bare = () => {
    for (const { sk } of keys) x25519Public(sk);
  };
  for (let round = 0; round < ROUNDS; round++) yield { work: open, bare };
}

export async function vault(): Promise<Figure[]> {
  const phones = createPhones(systemClock);
  const [ana, ben] = [phones.phone('ana'), phones.phone('ben')];
  for (const one of [ana, ben]) {
    await one.setUp();
    await one.publish(await one.vault.upgradeV2(one.userId));
  }
  return [
    ...(await figures(`A chain of ${EPOCHS} rosters`, rosters(phones, ana))),
    ...(await figures(`${MESSAGES_A_PIECE} secret messages opened`, messages(ana, ben))),
    ...(await figures(`${KEYS} hidden keys taken from bundles`, hiddenKeys())),
  ];
}
