import { describe, expect, test } from 'vitest';
import { headOfV2, seedOf, startV2, xPubOf } from '../doubles/accounts';
import { identities, linkedAfter, linkTo, seedFor } from '../doubles/chains';
import {
  buildRecoveryQr,
  deriveRecoveryKeys,
  encodeRecoveryCode,
  formatRecoveryCode,
  openRecoveryBlob,
  parseRecoveryCode,
  parseRecoveryQr,
  type RecoveryBlob,
  recoveryAnchor,
  recoveryCodeGroups,
  sealRecoveryBlob,
  signRestoreAuth,
  verifyRestoreAuth,
  zeroRecovery,
} from './recovery';

const rk = Uint8Array.from({ length: 16 }, (_, n) => n * 17);

describe('a recovery code', () => {
  const code = encodeRecoveryCode(rk);
  const typed = formatRecoveryCode(code);

  test('reads back however it is typed', () => {
    expect(recoveryCodeGroups(typed).map((group) => group.length)).toEqual(Array(7).fill(4));
    const sloppy = ` ${typed.toLowerCase().replaceAll('0', 'o').replaceAll('1', 'l').replaceAll('-', ' ')}\n`;
    for (const text of [code, typed, sloppy]) expect(parseRecoveryCode(text)).toEqual({ ok: true, rk });
  });

  test.each([
    ['chars', 5],
    ['chars', 'U'],
    ['length', code.slice(1)],
    ['length', ''],
    ['checksum', code.slice(0, -1) + (code.endsWith('0') ? '1' : '0')],
    ['checksum', (code.startsWith('7') ? '6' : '7') + code.slice(1)],
  ])('is refused with "%s": %s', (reason, text) => {
    expect(parseRecoveryCode(text)).toEqual({ ok: false, reason });
  });

  test('travels in a QR code of the account', () => {
    const qr = buildRecoveryQr('ana', rk);
    expect(qr).toBe(`{"t":"rozerivu-secret-recovery","v":1,"u":"ana","k":"${code}"}`);
    expect(parseRecoveryQr(qr, 'ana')).toEqual(rk);
    const others = [
      qr.replace('}', ',"x":1}'),
      qr.replace('1', '2'),
      qr.replace('-recovery', ''),
      'null',
      '',
    ];
    expect(others.map((text) => parseRecoveryQr(text, 'ana'))).toEqual(others.map(() => null));
    expect(parseRecoveryQr(qr, 'bob')).toBeNull();
  });
});

const keys = deriveRecoveryKeys(rk, 'ana');

test('recovery keys differ by account, and are gone once wiped', () => {
  const others = deriveRecoveryKeys(rk, 'bob');
  expect(others.recPub).not.toBe(keys.recPub);
  expect(others.recAuthPub).not.toBe(keys.recAuthPub);
  zeroRecovery(others);
  expect([others.recSk, others.anchorKey, others.recAuthSk]).toEqual(Array(3).fill(new Uint8Array(32)));
  const sig = signRestoreAuth(keys.recAuthSk, 'ana', 'session', xPubOf(1), xPubOf(2));
  expect(verifyRestoreAuth(keys.recAuthPub, sig, 'ana', 'session', xPubOf(1), xPubOf(2))).toBe(true);
  expect(verifyRestoreAuth(keys.recAuthPub, sig, 'ana', 'session', xPubOf(2), xPubOf(1))).toBe(false);
  expect(verifyRestoreAuth('', sig, 'ana', '', '', '')).toBe(false);
});

describe('the recovery blob', () => {
  const start = linkedAfter(startV2);
  const [fromAikPub, toAikPub] = identities as [string, string];
  const link = { fromAikPub, toAikPub, toRosterHash: headOfV2(start).hash, linkSig: linkTo(start).link };
  const blob: RecoveryBlob = {
    userId: 'ana',
    recPub: keys.recPub,
    anchorAikPub: fromAikPub,
    anchor: recoveryAnchor(keys.anchorKey, 'ana', fromAikPub, keys.recPub),
    links: [link],
    aikSk: new Uint8Array(seedFor(toAikPub)),
    hkSk: seedOf(111),
    epoch: 1,
    rosterHash: headOfV2(start).hash,
  };

  test('gives the secrets back to the holder of the recovery key', () => {
    expect(openRecoveryBlob(sealRecoveryBlob(blob), 'ana', keys)).toEqual({ ok: true, contents: blob });
    expect(() => sealRecoveryBlob({ ...blob, links: Array(17).fill(link) })).toThrow('links');
    const longest = sealRecoveryBlob({ ...blob, links: Array(16).fill(link) });
    expect(openRecoveryBlob(longest, 'ana', keys)).toEqual({ ok: false, reason: 'links' });
  });

  test.each<[string, Partial<RecoveryBlob>, string?]>([
    ['no-open', {}, 'bob'],
    ['anchor', { anchor: xPubOf(1) }],
    ['anchor', { anchorAikPub: toAikPub }],
    ['links', { links: [{ ...link, toRosterHash: xPubOf(1) }] }],
    ['aik', { links: [] }],
    ['aik', { aikSk: seedOf(1) }],
  ])('is refused with "%s" for %o', (reason, changes, userId = 'ana') => {
    const sealed = sealRecoveryBlob({ ...blob, ...changes });
    expect(openRecoveryBlob(sealed, userId, deriveRecoveryKeys(rk, userId))).toEqual({ ok: false, reason });
    expect(openRecoveryBlob(`A${sealed.slice(1)}`, userId, keys)).toEqual({ ok: false, reason: 'shape' });
  });
});
