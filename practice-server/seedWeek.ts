// A week of ordinary conversations and a request for leave, so that the app looks lived in. Only `npm start` has them:
// tests begin with less.
import type { ChatMessage } from '../src/vocabulary/chat/messages';
import { HOUR_MS, MINUTE_MS } from '../src/vocabulary/dates/calendar';
import { dmKey, groupsIn, threadOf } from './chats/chatRecords';
import { communitiesIn } from './communities/communityRecords';
import { newId } from './ids';
import { png } from './media/drawnPicture';
import { replacePicture } from './media/facePictures';
import type { Account } from './people/accounts';
import { befriend } from './people/friends';
import { seedLeaveRequest } from './time/companySeed';
import type { World } from './world';

type Line = readonly [hoursAgo: number, from: Account, body: string, ...likedBy: Account[]];

const FACE = 96;

/** A sun over water; `hue` from 0 to 1 makes it somebody's own. */
function drawFace(account: Account, hue: number, world: World): void {
  const tint = (light: number) =>
    [0, 1 / 3, 2 / 3].map((turn) =>
      Math.round(255 * light * (0.65 + 0.35 * Math.cos(2 * Math.PI * (hue - turn)))),
    ) as [number, number, number];
  const face = png(FACE, FACE, (x, y) => {
    const isSun = Math.hypot(x - FACE / 2, y - FACE * 0.55) < FACE * 0.24;
    const isWater = y > FACE * 0.62 + 2 * Math.sin(x / 5);
    return isWater ? tint(0.45) : isSun ? [255, 240, 214] : tint(0.7 + (0.3 * y) / FACE);
  });
  const avatarUrl = replacePicture(undefined, new Blob([new Uint8Array(face)], { type: 'image/png' }), world);
  account.profile = { ...account.profile, ...(avatarUrl && { avatarUrl }) };
}

/** Adds older messages before those that are there already, and marks them as read. */
function fill(
  world: World,
  key: string,
  lines: readonly Line[],
  to: (from: Account) => Partial<ChatMessage>,
) {
  const { messages, reads } = threadOf(world, key);
  const now = world.now();
  const older = lines.map(([hoursAgo, from, body, ...likedBy]) => {
    const ts = now - hoursAgo * HOUR_MS;
    const reactions = likedBy.map(({ id }) => ({ emoji: '❤️', userId: id }));
    return { id: newId(), fromUserId: from.id, body, ts, deliveredAt: ts, reactions, ...to(from) };
  });
  messages.unshift(...older);
  const upTo = older.at(-1)!.ts;
  for (const { id } of world.accounts.values()) reads.set(id, { upTo, at: upTo + MINUTE_MS });
}

export function seedWeek(world: World): void {
  const [ada, ben, cleo, emil, noor] = [...world.accounts.values()];
  if (!ada || !ben || !cleo || !emil || !noor) return;
  for (const [i, friend] of [ben, cleo, noor].entries()) drawFace(friend, 0.05 + i * 0.3, world);
  for (const friend of [emil, noor]) befriend(ada, friend);
  const chat = (friend: Account, ...lines: Line[]) =>
    fill(world, dmKey(ada.id, friend.id), lines, (from) => ({ toUserId: from === ada ? friend.id : ada.id }));
  chat(
    ben,
    [26, ada, 'Did you get out on the water today?'],
    [25.9, ben, 'The lake was too cold for the boat. Worth the walk, though.', ada],
    [25.8, ada, 'What a view! Take me along next time.'],
    [25.7, ben, 'Deal. Lunch tomorrow?'],
    [25.6, ada, 'Gladly 🍜'],
  );
  chat(
    cleo,
    [5, cleo, 'Could you look at the rota before Friday?'],
    [4.8, ada, 'Done. I swapped Tuesday with Ben.'],
    [4.7, cleo, 'You are a star ⭐'],
  );
  chat(noor, [52, noor, 'Thank you for the skates!'], [51, ada, 'Keep them until spring.', noor]);
  chat(emil, [98, ada, 'Happy birthday! 🎂'], [97, emil, 'Thank you, Ada!']);
  for (const company of communitiesIn(world).values()) {
    if (company.kind === 'company')
      seedLeaveRequest(company, ben.id, 'Skiing, if there is snow', world.now());
  }
  const [hike] = groupsIn(world).values();
  if (!hike) return;
  fill(
    world,
    `group:${hike.id}`,
    [
      [28, ben, 'Saturday looks dry 🌤️', ada, cleo],
      [27.5, ada, 'Then let us take the ridge.'],
      [27.4, ben, 'I bring tea for everybody.', cleo],
    ],
    () => ({ groupId: hike.id }),
  );
}
