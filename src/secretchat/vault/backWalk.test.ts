import { expect, test } from 'vitest';
import { deviceV2, startV2 } from '../../e2e/doubles/accounts';
import { chainOf, linkedAfter, linkTo, pageOf, serverOf, signed } from '../../e2e/doubles/chains';
import { heldRosterOf } from '../../e2e/roster/pin';
import { applyRosterPage } from '../../e2e/roster/rosterPage';
import type { SecretRosterV2 } from '../../e2e/roster/rosterTypes';
import { openAnyRoster } from '../../e2e/roster/rosterV2';
import { backOver, startOf, stepBack } from './backWalk';

const { userId } = startV2;
const seen = chainOf(startV2, {}, {});
const { pin } = applyRosterPage(null, pageOf(seen), 0, userId);
const known = heldRosterOf(pin!, new Set(), false);
const backFrom = (next: SecretRosterV2) =>
  backOver(linkTo(next), startOf(openAnyRoster(signed(next), userId)));

test.each([
  ['learns rosters that go on from what this device saw', chainOf(startV2, {}, {}, {}), [{ finalEpoch: 4 }]],
  ['learns nothing from older ones', seen.slice(0, 2), []],
  ['learns nothing from others', chainOf(startV2, { devices: [deviceV2(1), deviceV2(2, 2, 2)] }, {}), []],
])('a walk back %s', (_, chain, learned) => {
  const next = linkedAfter(chain.at(-1)!);
  const walk = backFrom(next);
  const step = stepBack(walk, serverOf([chain, [next]])(walk.ask), userId, [known]);
  expect(step).toMatchObject({ held: learned });
});
