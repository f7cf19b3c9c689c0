import { kept, now, repeated } from '../line/sentFrames';
import type { AiPermission, AiToken, AiTokenSettings } from './records';

interface OfDraft {
  readonly draftId: string;
}
interface OfFriend {
  readonly fromUserId: string;
}

/** Of "Send" and "Discard", the last one counts. */
const draftAnswer = () =>
  repeated<OfDraft>({
    outlasts: true,
    replaces: { types: ['ai-draft-send', 'ai-draft-discard'], about: 'draftId' },
  });

export const aiSends = {
  'ai-token-list-req': now<{ readonly watch: true }>(),
  'ai-token-create': now<{ readonly name: string; readonly expiry?: string; readonly caps?: number }>(),
  // Written before the first list has come, they would carry limits that may have changed meanwhile.
  'ai-token-update': now<{ readonly tokenId: string; readonly seq: number } & AiTokenSettings>({
    signedIn: true,
  }),
  'ai-token-revoke': kept<{ readonly tokenId: AiToken['id'] }>({ knownBy: 'tokenId', outlasts: true }),
  'ai-activity-req': now<{ readonly stop: true }>(),
  // Carried out later, or twice, it would take along what the token did since and nobody has seen.
  'ai-activity-delete': now<{ readonly entryId: string } | { readonly tokenId: string }>({ signedIn: true }),
  'ai-draft-send': draftAnswer(),
  'ai-draft-discard': draftAnswer(),
  'ai-permission-list-req': now(),
  // It names the state that it was decided on: repeated later, it changes no other.
  'ai-permission-set': repeated<
    OfFriend & {
      readonly allow: boolean;
      readonly expect: AiPermission['state'];
      readonly expectAt: number;
      readonly seePresence?: boolean;
    }
  >({ outlasts: true, replaces: { about: 'fromUserId' } }),
  'ai-permission-quiet': repeated<OfFriend & { readonly quiet: boolean }>({
    replaces: { about: 'fromUserId' },
  }),
  'ai-permission-presence': repeated<OfFriend & { readonly on: boolean }>({
    outlasts: true,
    replaces: { about: 'fromUserId' },
  }),
  'ai-permission-ask': now<{ readonly toUserId: string }>(),
  'ai-reach-req': now<{ readonly stop: true }>(),
};
