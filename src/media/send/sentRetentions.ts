import type { SecureStore } from '../../platform/storage/secureStore';
import { keepRetentions } from '../../state/keptRetentions';
import type { Attachment } from '../../vocabulary/files/media';
import { isDirectAttachment, type RetentionPick } from '../../vocabulary/files/retention';

/** Far more than the attachments of messages that haven't arrived. */
const MOST = 500;

/**
 * How long the person wanted uploaded media to be kept. Needed until their message has arrived, because it may return
 * to the composer, even after a restart of the app.
 */
export class SentRetentions {
  private readonly kept;

  constructor(secureStore: SecureStore) {
    this.kept = keepRetentions(secureStore, 'rozerivu.sentRetentions.v1');
  }

  note(attachments: readonly Attachment[], retention: RetentionPick | null): void {
    if (!retention) return;
    const added = attachments.map(({ mediaId }) => [mediaId, retention] as const);
    this.kept.change((held) => new Map([...held, ...added].slice(-MOST)));
  }

  /** The choice for the attachments of one message; null when there was none. */
  async of(attachments: readonly Attachment[]): Promise<RetentionPick | null> {
    if (attachments.some(isDirectAttachment)) return 'direct';
    const [first] = attachments;
    return (first && (await this.kept.load()).get(first.mediaId)) ?? null;
  }

  forget(): void {
    this.kept.change(() => new Map());
  }
}
