import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { aiOf } from '../../../practice-server/ai/aiRecords';
import { type Practice, startPractice } from '../../../practice-server/practiceDevice';
import { AI_CAP, AI_CAP_ALL } from '../../vocabulary/aiTexts';
import type { Device } from '../doubles/device';
import { createDevices, type Devices } from '../doubles/devices';
import type { AiTokenSettings } from './records';

let practice: Practice;
let devices: Devices;

beforeEach(async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  practice = await startPractice();
  devices = createDevices(practice);
});
afterEach(async () => {
  devices.end();
  await practice.end();
  vi.restoreAllMocks();
});

const until = <T>(fact: () => T) => devices.until(fact);

/** One of Ada's devices, with the page of her AI tokens open. */
async function open(kept = devices.signIn('ada')): Promise<Device> {
  const device = devices.start(kept);
  await until(() => device.isAuthed);
  device.syncs.ai.requestAiTokens();
  await until(() => device.syncs.ai.aiTokens);
  return device;
}

async function withToken() {
  const phone = await open();
  phone.syncs.ai.createAiTokenWithExpiry('Helper', 'never', AI_CAP_ALL);
  await until(() => phone.syncs.ai.aiTokens?.length);
  const id = phone.syncs.ai.aiTokens![0]!.id;
  return { phone, held: () => aiOf(practice.world.accounts.get(practice.userId('ada'))!).tokens, id };
}

/** The person changes a setting of the first token on this device. */
function change({ syncs: { ai } }: Device, edit: (settings: AiTokenSettings) => Partial<AiTokenSettings>) {
  const base = ai.aiSettingsBase(ai.aiTokens![0]!);
  ai.updateAiToken(ai.aiTokens![0]!.id, { ...base, ...edit(base) });
}

const isSettled = ({ syncs: { ai } }: Device) => ai.aiTokenEdits.size === 0;

test('two devices that change a token at the same moment take nothing back from one another', async () => {
  const { phone, held } = await withToken();
  const laptop = await open();
  change(phone, ({ caps }) => ({ caps: caps & ~AI_CAP.POST }));
  change(laptop, () => ({ recipients: ['ben'] }));
  change(phone, ({ places }) => ({ places: [...places, { kind: 'group', groupId: 'g' }] }));
  change(laptop, ({ caps }) => ({ caps: caps & ~AI_CAP.SET_STATUS, askFirst: true }));
  const limits = {
    caps: AI_CAP_ALL & ~AI_CAP.POST & ~AI_CAP.SET_STATUS,
    askFirst: true,
    recipients: ['ben'],
    places: [{ kind: 'group', groupId: 'g' }],
  };
  await until(() => isSettled(phone) && isSettled(laptop));
  await vi.waitFor(() => {
    for (const { syncs } of [phone, laptop]) expect(syncs.ai.aiTokens).toMatchObject([limits]);
  });
  expect(held()).toMatchObject([limits]);
});

test('opening a token to everyone gives way to a list that another device has just narrowed', async () => {
  const { phone, held } = await withToken();
  const laptop = await open();
  change(phone, () => ({ recipients: ['ben', 'cleo'] }));
  await until(() => laptop.syncs.ai.aiTokens?.[0]?.recipients);
  change(laptop, () => ({ recipients: ['ben'] }));
  change(phone, () => ({ recipients: null }));
  await until(() => isSettled(phone) && isSettled(laptop));
  await vi.waitFor(() => expect(held()).toMatchObject([{ recipients: ['ben'] }]));
});

test('what one device has just changed can be taken back on another one at once', async () => {
  const { phone, held } = await withToken();
  const laptop = await open();
  change(phone, () => ({ askFirst: true }));
  await until(() => isSettled(phone) && laptop.syncs.ai.aiTokens?.[0]?.askFirst);
  change(laptop, () => ({ askFirst: false }));
  await until(() => isSettled(laptop) && phone.syncs.ai.aiTokens?.[0]?.askFirst === false);
  // If the phone sent a correction, that would arrive before this change.
  change(phone, ({ caps }) => ({ caps: caps & ~AI_CAP.POST }));
  await until(() => isSettled(phone));
  expect(held()).toMatchObject([{ askFirst: false, caps: AI_CAP_ALL & ~AI_CAP.POST }]);
});

test('the next change builds on one that the server has not confirmed, however long that takes', async () => {
  const { phone, held } = await withToken();
  const { mischief } = practice.server.hub;
  mischief.swallow('ai-token-list', 9);
  mischief.swallow('ai-token-updated', 9);
  change(phone, ({ caps }) => ({ caps: caps & ~AI_CAP.POST }));
  await phone.clock.advance(10_000);
  change(phone, ({ caps }) => ({ caps: caps & ~AI_CAP.SET_STATUS }));
  await until(() => held()[0]?.caps === (AI_CAP_ALL & ~AI_CAP.POST & ~AI_CAP.SET_STATUS));
});

test('a revocation that was lost with the connection and the app is carried out days later', async () => {
  const kept = devices.signIn('ada');
  const { held, id } = await withToken();
  const phone = await open(kept);
  practice.server.hub.mischief.ignore('ai-token-revoke');
  phone.syncs.ai.revokeAiToken(id);
  expect([...phone.syncs.ai.aiRevoking]).toEqual([id]);
  await until(() => kept.outbox.length);
  phone.end();
  kept.outbox = kept.outbox.map((entry) => ({ ...entry, queuedAt: entry.queuedAt - 3 * 864e5 }));
  const restarted = await open(kept);
  await until(() => held().length === 0 && restarted.syncs.ai.aiTokens?.length === 0);
  expect([restarted.syncs.ai.aiRevoking.size, restarted.syncs.ai.aiTokenProblem]).toEqual([0, null]);
  await until(() => kept.outbox.length === 0);
});
