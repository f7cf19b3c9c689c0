import type { SecureStore } from '../../platform/secureStore';
import { keepRetentions } from '../../state/keptRetentions';
import { type Attachment, isDirectAttachment, type RetentionPick } from '../../vocabulary/files/media';

/** Far more than wait in messages that have not arrived. */
const MOST = 500;

/**
 * How long the person wanted what has gone up to be kept. Nothing else tells until its message has arrived, and the
 * message may come back into the composer instead, even after the next start of the app.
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

  /** For the attachments of one message; null when nothing was chosen for them. */
  async of(attachments: readonly Attachment[]): Promise<RetentionPick | null> {
    if (attachments.some(isDirectAttachment)) return 'direct';
    const [first] = attachments;
    return (first && (await this.kept.load()).get(first.mediaId)) ?? null;
  }

  forget(): void {
    this.kept.change(() => new Map());
  }
}
