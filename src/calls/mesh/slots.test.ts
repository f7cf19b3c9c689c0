import { expect, test } from 'vitest';
import { planSlotBinds, type Slot } from './slots';

const layout = {
  audioMids: ['0', '3'],
  videoMids: ['1', '2'],
  isBound: (_: Slot) => false,
  isFirstOffer: true,
  peerProtocol: 5,
};
const all = 'mic 0, screenAudio 3, camera 1, screen 2';

test.each([
  ['the first offer', {}, all],
  ['a later offer', { isFirstOffer: false }, all],
  ['the first offer of an older client', { peerProtocol: undefined }, all],
  ['a later offer of an older client', { isFirstOffer: false, peerProtocol: 4 }, ''],
  ['an offer with one line of each kind', { audioMids: ['0'], videoMids: ['1'] }, 'mic 0, camera 1'],
  ['an offer with three pictures', { videoMids: ['1', '2', '4'] }, ''],
  ['an offer where some lines are in use', { isBound: (slot: Slot) => slot !== 'screen' }, 'screen 2'],
])('%s gives lines to the slots that need one', (_, change, binds) => {
  const plan = planSlotBinds({ ...layout, ...change });
  expect(plan.map(({ slot, mid }) => `${slot} ${mid}`).join(', ')).toBe(binds);
});
