import { kept, now, repeated } from '../line/sentFrames';
import type { AiPermission, AiToken, AiTokenSettings } from './records';

interface OfDraft {
  readonly draftId: string;
}
interface OfFriend {
  readonly fromUserId: string;
}

/** The answer to a draft: of "Send" and "Discard", the last one counts. */
const draftAnswer = () =>
  repeated<OfDraft>({
    outlasts: true,
    replaces: { types: ['ai-draft-send', 'ai-draft-discard'], about: 'draftId' },
  });

export const aiSends = {
  'ai-token-list-req': now<{ readonly watch: true }>(),
  'ai-token-create': now<{ readonly name: string; readonly expiry?: string; readonly caps?: number }>(),
  // Written before the connection's first list, a change could carry settings that are out of date.
  'ai-token-update': now<{ readonly tokenId: string; readonly seq: number } & AiTokenSettings>({
    signedIn: true,
  }),
  'ai-token-revoke': kept<{ readonly tokenId: AiToken['id'] }>({ knownBy: 'tokenId', outlasts: true }),
  'ai-activity-req': now<{ readonly stop: true }>(),
  // Sent later, or twice, it would also delete newer activity that nobody has seen.
  'ai-activity-delete': now<{ readonly entryId: string } | { readonly tokenId: string }>({ signedIn: true }),
  'ai-draft-send': draftAnswer(),
  'ai-draft-discard': draftAnswer(),
  'ai-permission-list-req': now(),
  // `expect` and `expectAt` name the state that the person decided on, so that a late repetition changes no other.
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
