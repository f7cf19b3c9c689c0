// The notification of a message whose author's name isn't known yet waits a moment for the list of members.
import type { Cancel, Clock } from '../../platform/clock';
import type { ChatMessage } from '../../vocabulary/chat/messages';
import type { Community } from '../../vocabulary/community/communities';
import { botDisplayLabel, DELETED_BOT_LABEL } from '../../vocabulary/people/names';
import type { Friend } from '../../vocabulary/people/people';
import type { Rosters } from './rosters';

const NAMES_WAIT_MS = 3000;

interface Wait {
  /** The notifications that wait, by message id. */
  readonly tells: Map<string, () => void>;
  readonly stop: Cancel;
}

export class NameWaits {
  /** By community id. */
  private readonly waits = new Map<string, Wait>();

  constructor(
    private readonly clock: Clock,
    private readonly rosters: Rosters,
    private readonly friends: () => readonly Friend[],
  ) {}

  /** Calls `tell` with the author's name once it is known, or without it after three seconds. */
  onceNamed(message: ChatMessage, community: Community, tell: (author: string) => void): void {
    const { id } = community;
    const tellNow = () => tell(this.authorOf(message, community) ?? 'Someone');
    if (this.authorOf(message, community) !== undefined || this.rosters.known.has(id)) {
      tellNow();
      return;
    }
    this.rosters.request(id);
    const wait = this.waits.get(id) ?? {
      tells: new Map(),
      stop: this.clock.setTimer(NAMES_WAIT_MS, () => this.end(id)),
    };
    wait.tells.set(message.id, tellNow);
    this.waits.set(id, wait);
  }

  /** Called when the list of members has come, or would come too late. */
  end(communityId: string): void {
    const wait = this.waits.get(communityId);
    this.waits.delete(communityId);
    wait?.stop();
    for (const tell of wait?.tells.values() ?? []) tell();
  }

  /** Called when a message is deleted: its notification isn't needed any more. */
  drop(messageId: string): void {
    for (const { tells } of this.waits.values()) tells.delete(messageId);
  }

  dropAll(): void {
    for (const { stop } of this.waits.values()) stop();
    this.waits.clear();
  }

  private authorOf({ fromUserId, fromKind }: ChatMessage, { id, bots }: Community): string | undefined {
    if (fromKind === 'bot') {
      const bot = bots?.find(({ botId }) => botId === fromUserId);
      return bot ? botDisplayLabel(bot.name) : DELETED_BOT_LABEL;
    }
    const member = this.rosters.known.get(id)?.get(fromUserId);
    return (member ?? this.friends().find(({ userId }) => userId === fromUserId))?.displayName;
  }
}
