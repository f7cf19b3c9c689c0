// What the server says of the invites that the person comes across.
import type { Clock } from '../../platform/clock';
import { LiveMap } from '../../state/live';
import type { Signal } from '../../state/signal';
import { lockoutAnswerExpired, withoutMemberPreviews } from '../../vocabulary/chat/conversationState';
import { requestStillPending } from '../../vocabulary/chat/timing';
import type { InvitePreview } from '../../vocabulary/community/communities';
import { PEEK_TIMEOUT_MS } from '../../vocabulary/community/invites';
import type { Send } from '../line/sentFrames';
import type { communitySends } from './sends';

export class InvitePreviews {
  /** By the invite's code. */
  readonly known: LiveMap<string, InvitePreview>;
  /** When the previews that have yet to come were asked for. */
  private readonly asked = new Map<string, number>();

  constructor(
    signal: Signal,
    private readonly clock: Clock,
    private readonly send: Send<typeof communitySends>,
  ) {
    this.known = new LiveMap(signal);
  }

  request(code: string): void {
    this.asked.set(code, this.clock.now());
    this.send({ type: 'community-invite-peek', code });
  }

  /** Also forgets the old answer. */
  renew(code: string): void {
    this.known.delete(code);
    this.request(code);
  }

  /** Asks about the invite unless the answer is known, or on its way. */
  ensure(code: string): void {
    const now = this.clock.now();
    const preview = this.known.get(code);
    // Only these answers still hold: somebody who was refused for another reason may be let in by now.
    const stands = preview?.valid || preview?.reason === 'already-member' || preview?.reason === 'locked-out';
    if (preview && stands && !lockoutAnswerExpired(preview, now)) return;
    if (!requestStillPending(this.asked.get(code), now, PEEK_TIMEOUT_MS)) this.request(code);
  }

  /** The answers to these requests were lost with the connection, and somebody still waits for them. */
  onConnected(): void {
    for (const code of [...this.asked.keys()]) this.request(code);
  }

  onPreview(preview: InvitePreview): void {
    this.known.set(preview.code, preview);
    this.asked.delete(preview.code);
  }

  /** Called when the account is no longer a member of these communities. */
  onLost(isLost: (communityId: string) => boolean): void {
    this.known.replace(withoutMemberPreviews(this.known.snapshot, isLost));
  }

  reset(): void {
    this.known.clear();
    this.asked.clear();
  }
}
