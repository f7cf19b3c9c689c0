/** A conversation that the account keeps, by its kind and the id of the friend, the group or the channel. */
export type ChatPlace =
  | { readonly kind: 'dm'; readonly id: string }
  | { readonly kind: 'group'; readonly id: string }
  | { readonly kind: 'channel'; readonly id: string; readonly communityId: string };

/**
 * A conversation named as text: "dm:", "group:" or "chan:" and its id. Keys drafts and media, and
 * travels in frames.
 */
export type ConversationRef = `${'dm' | 'group' | 'chan'}:${string}`;

export const refOf = ({ kind, id }: Pick<ChatPlace, 'kind' | 'id'>): ConversationRef =>
  `${kind === 'channel' ? 'chan' : kind}:${id}`;

/** `communityId` is needed for a channel only; a frame that names a channel carries it. */
export function placeOfRef(ref: ConversationRef, communityId = ''): ChatPlace {
  const [prefix] = ref.split(':', 1);
  const id = ref.slice(ref.indexOf(':') + 1);
  if (prefix === 'dm') return { kind: 'dm', id };
  return prefix === 'group' ? { kind: 'group', id } : { kind: 'channel', id, communityId };
}
