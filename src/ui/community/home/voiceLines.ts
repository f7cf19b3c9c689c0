// Describes who is in a voice call.
import { plural } from '../../../vocabulary/plural';

const NAMED = 2;

/** `unnamed`: how many others are in the call whose names aren't known. */
export function voiceTalkingLine(names: readonly string[], unnamed = 0): string {
  const total = names.length + unnamed;
  if (total === 0) return 'Nobody is in the call yet.';
  const shown = names.slice(0, NAMED);
  const rest = total - shown.length;
  if (shown.length === 0)
    return total === 1 ? '1 person is in the call.' : `${total} people are in the call.`;
  if (rest > 0) return `${shown.join(', ')} and ${plural(rest, 'other')} are in the call.`;
  return `${shown.join(' and ')} ${total === 1 ? 'is' : 'are'} in the call.`;
}

export const voiceBusyLine = (channelName: string): string =>
  `Leave your current call first to join ${channelName}.`;

export function voiceNames(
  participantIds: readonly string[],
  roster: ReadonlyMap<string, { readonly displayName: string }> | undefined,
): { readonly names: readonly string[]; readonly unnamed: number } {
  const names = participantIds.flatMap((id) => roster?.get(id)?.displayName ?? []);
  return { names, unnamed: participantIds.length - names.length };
}
