import { expect, test } from 'vitest';
import { createFakeClock } from '../../platform/doubles/clock';
import { seededDice } from '../../platform/doubles/dice';
import { createStore, patch } from '../../state/store';
import { AI_CAP, AI_CAP_ALL } from '../../vocabulary/aiTexts';
import type { Frame } from '../contracts';
import { createOwnTokens, NO_TOKENS } from './ownTokens';
import type { AiTokenSettings } from './records';
import { aiTokenSettingsOf } from './tokenEdits';

const START: AiTokenSettings = {
  caps: AI_CAP_ALL & ~AI_CAP.SET_STATUS,
  askFirst: false,
  recipients: null,
  places: [],
};
const TOKEN = { id: 't', name: 'Helper', createdAt: 0, lastUsedAt: null };

/** A server that replaces whole records, and two devices with connections of random, changing delays. */
function twoDevices(seed: number) {
  const roll = seededDice(seed);
  const clock = createFakeClock();
  let held = START;
  const tokens = () => [{ ...TOKEN, ...held }];

  const line = () => {
    let last = 0;
    return (arrive: () => void) => {
      last = Math.max(last, clock.monotonic() + roll(300));
      clock.setTimer(last - clock.monotonic(), arrive);
    };
  };
  const devices = [0, 1].map(() => {
    const store = createStore(NO_TOKENS);
    const [up, down] = [line(), line()];
    const send = (frame: Frame) => {
      if (frame.type !== 'ai-token-update') return true;
      up(() => {
        const { caps, askFirst, recipients, places } = frame as Frame & AiTokenSettings;
        held = { caps, askFirst, recipients, places };
        for (const device of devices) device.hear();
        down(() => own.onUpdated('t', frame.seq as number));
      });
      return true;
    };
    const own = createOwnTokens({
      send,
      sends: { settle() {}, neverArrived() {} } as never,
      clock,
      state: store.get,
      set: (fields) => patch(store, fields),
    });
    const hear = () => {
      const list = tokens();
      down(() => own.onList(list));
    };
    own.onList(tokens());
    return {
      hear,
      change(edit: (base: AiTokenSettings) => Partial<AiTokenSettings>) {
        const base = own.actions.aiSettingsBase(store.get().aiTokens![0]!);
        own.actions.updateAiToken('t', { ...base, ...edit(base) });
      },
      listed: () => aiTokenSettingsOf(store.get().aiTokens![0]!),
    };
  });
  return { roll, clock, devices, held: () => held };
}

test('whatever two devices change at the same time, all of it holds in the end, on the server and on both', async () => {
  for (let seed = 1; seed <= 300; seed++) {
    const { roll, clock, devices, held } = twoDevices(seed);
    const [phone, laptop] = devices;
    const phoneEdits = [
      () => phone!.change(({ caps }) => ({ caps: caps & ~AI_CAP.SEND_DM })),
      () => phone!.change(({ caps }) => ({ caps: caps & ~AI_CAP.POST })),
    ];
    const laptopEdits = [
      () => laptop!.change(() => ({ askFirst: true })),
      () => laptop!.change(({ caps }) => ({ caps: caps | AI_CAP.SET_STATUS })),
      () => laptop!.change(() => ({ recipients: ['ben'] })),
    ];
    for (const edit of [...phoneEdits, ...laptopEdits]) clock.setTimer(roll(500), edit);
    await clock.advance(20_000);
    const wanted: AiTokenSettings = {
      caps: (AI_CAP_ALL | AI_CAP.SET_STATUS) & ~AI_CAP.SEND_DM & ~AI_CAP.POST,
      askFirst: true,
      recipients: ['ben'],
      places: [],
    };
    expect([held(), ...devices.map((d) => d.listed())], `seed ${seed}`).toEqual([wanted, wanted, wanted]);
  }
});
