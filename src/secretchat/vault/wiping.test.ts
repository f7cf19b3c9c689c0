// Watches every secret that passes through the cryptography while a phone sets up, lets another one in, changes its
// account, restores it and is wiped: in the end none is left in memory.
import { expect, test, vi } from 'vitest';
import { letIn } from './doubles/linking';
import { createPhones } from './doubles/phones';
import { restore, saveRecoveryKey } from './doubles/restoring';

const { touched, note } = vi.hoisted(() => {
  const touched = new Map<Uint8Array, string>();
  const note = <T extends Uint8Array>(secret: T): T => {
    if (!touched.has(secret)) touched.set(secret, new Error().stack ?? '');
    return secret;
  };
  return { touched, note };
});

vi.mock('../../platform/crypto/crypto', async (original) => {
  const real = await original<typeof import('../../platform/crypto/crypto')>();
  return {
    ...real,
    hkdfSha256: (input) => note(real.hkdfSha256({ ...input, ikm: note(input.ikm) })),
    hmacSha256: (key, data) => real.hmacSha256(note(key), data),
  } satisfies typeof real;
});

vi.mock('../../platform/crypto/curves', async (original) => {
  const real = await original<typeof import('../../platform/crypto/curves')>();
  return {
    ...real,
    x25519Public: (secret) => real.x25519Public(note(secret)),
    x25519Shared: (secret, pub) => note(real.x25519Shared(note(secret), pub)),
    ed25519Public: (seed) => real.ed25519Public(note(seed)),
    ed25519Sign: (seed, message) => real.ed25519Sign(note(seed), message),
  } satisfies typeof real;
});

vi.mock('../../platform/crypto/aesGcm', async (original) => {
  const real = await original<typeof import('../../platform/crypto/aesGcm')>();
  return {
    aesGcmSeal: (input) => real.aesGcmSeal({ ...input, key: note(input.key), plain: note(input.plain) }),
    aesGcmOpen: (input) => note(real.aesGcmOpen({ ...input, key: note(input.key) })),
  } satisfies typeof real;
});

test('no secret stays in memory', async () => {
  const { phone } = createPhones();
  const [ana, tablet, fresh] = [phone('ana'), phone('ana', 'Tablet'), phone('ana', 'Fresh')];
  await ana.setUp();
  await ana.publish(await ana.vault.upgradeV2('ana'));
  const code = await saveRecoveryKey(ana);
  await letIn(ana, tablet);
  await tablet.takeSeals();
  const state = await tablet.state();
  const sdId = state.kind === 'none' ? '' : state.sdId;
  const { sessionId, nonce } = ana.line;
  expect(await restore(fresh, code)).toBe('ok');
  fresh.vault.restoreEnd('ana');
  await ana.vault.resetCheckSig('ana', 1);
  await fresh.vault.vetoSig('ana', 'reset');
  await fresh.vault.resealFor('ana', sdId);
  await fresh.vault.lostOrStolen('ana', { sessionId, nonce }, [sdId]);
  await fresh.walkKeychain();
  // Runs that are given up in the middle.
  await ana.vault.recoveryBegin('ana');
  await phone('ana').vault.joinBegin('ana', 'Other', 'android');
  await fresh.vault.approveBegin('ana', { kind: 'link' });
  for (const { vault } of [ana, tablet, fresh]) await vault.wipe('ana');
  const left = [...touched].filter(([secret]) => secret.some((byte) => byte !== 0));
  expect(left.map(([, stack]) => stack.split('\n').slice(3, 9).join('\n'))).toEqual([]);
  expect(touched.size).toBeGreaterThan(50);
});
