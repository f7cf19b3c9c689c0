export type AttachmentKind = 'image' | 'file' | 'video' | 'voice' | 'videonote';

export type RetentionPick = '30d' | '1d' | 'direct';

export interface Attachment {
  readonly mediaId: string;
  /** One of `AttachmentKind`, or a kind that a newer app sent. */
  readonly kind: AttachmentKind | (string & {});
  readonly mime: string;
  readonly name: string;
  readonly bytes: number;
  readonly sha256: string;
  readonly w?: number;
  readonly h?: number;
  readonly durationMs?: number;
  /** A thumbnail hash of the picture, whatever the field's name says. */
  readonly blurhash?: string;
  /** Absent on attachments sent before retention tiers existed. */
  readonly retention?: RetentionPick;
}
