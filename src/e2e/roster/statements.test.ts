import { expect, test } from 'vitest';
import { aik, aikPub, deviceKeys, deviceV1, otherAikPub } from '../doubles/accounts';
import {
  isResetId,
  signClaim,
  signResetCheck,
  signResetLink,
  signVeto,
  verifyClaim,
  verifyResetCheck,
  verifyResetLink,
  verifyVeto,
} from './statements';

const { sdId, edPub } = deviceV1(1);
const { edSk } = deviceKeys(1);
const hash = otherAikPub;

test('each statement verifies for exactly what it says', () => {
  const claim = signClaim(edSk, 'ana', 'session', sdId, hash);
  expect(verifyClaim(edPub, claim, 'ana', 'session', sdId, hash)).toBe(true);
  expect(verifyClaim(edPub, claim, 'ana', 'session 2', sdId, hash)).toBe(false);
  expect(verifyClaim(aikPub, claim, 'ana', 'session', sdId, hash)).toBe(false);

  const link = signResetLink(aik, 'ana', otherAikPub, hash);
  expect(verifyResetLink(link, 'ana', aikPub, otherAikPub, hash)).toBe(true);
  expect(verifyResetLink(link, 'bob', aikPub, otherAikPub, hash)).toBe(false);
  expect(verifyResetLink(link, 'ana', aikPub, otherAikPub, aikPub)).toBe(false);

  const veto = signVeto(aik, 'ana', 'r-1');
  expect(verifyVeto(aikPub, veto, 'ana', 'r-1')).toBe(true);
  expect(verifyVeto(aikPub, veto, 'ana', 'r-2')).toBe(false);

  const check = signResetCheck(aik, 'ana', 1234);
  expect(verifyResetCheck(aikPub, check, 'ana', 1234)).toBe(true);
  expect(verifyResetCheck(aikPub, check, 'ana', 1235)).toBe(false);
});

test('bad input is refused in signing, and is merely false in verifying', () => {
  expect(() => signClaim(edSk, 'ana', 's'.repeat(129), sdId, hash)).toThrow('claim ids');
  expect(() => signClaim(edSk, 'ana', 's', sdId, 'AAAA')).toThrow('nonce is not exactly 32 bytes');
  expect(() => signResetLink(aik.subarray(1), '', '', '')).toThrow('AIK length');
  expect(() => signVeto(aik, 'ana', 'r 1')).toThrow('veto ids');
  expect(() => signResetCheck(aik, 'ana', -1)).toThrow('u64');
  expect(verifyResetCheck(aikPub, 'A'.repeat(86), 'ana', 0.5)).toBe(false);
  expect(verifyVeto('', '', '', '')).toBe(false);
  expect(['r'.repeat(64), 'a-_9'].every(isResetId)).toBe(true);
  expect(['r'.repeat(65), '', 'a.b', 'a=', 'a\n', 5].some(isResetId)).toBe(false);
});
