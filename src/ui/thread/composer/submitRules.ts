// Decides what the composer's text is, and so what sending it does.
import type { CommandArg } from '../../../vocabulary/chat/botCommands';
import type { Mention, SendExtras } from '../../../vocabulary/chat/messages';
import { textBudget } from '../../../vocabulary/text';
import { type SendSituation, sendPlan } from '../attach/attachRules';
import type { ConversationWriting, ThreadMessage } from '../conversation';
import { canSaveEdit, type EditState } from './editRules';
import type { TextSpan } from './fieldText';
import { survivingMentions } from './mentionPicks';
import {
  type ChosenCommand,
  NO_SLASH_VIEW,
  type SlashEntry,
  type SlashPickRow,
  type SlashViewState,
  slashPicksOnSubmit,
  slashView,
} from './slashCommands';

export interface ComposerText {
  readonly text: string;
  readonly selection: TextSpan;
  readonly chosen: ChosenCommand | null;
  /** The text for which the person has closed the suggestions. */
  readonly dismissedAt: string | null;
}

/** What to suggest while the text is a command, or the options of one. */
export function commandView(
  { text, selection, chosen, dismissedAt }: ComposerText,
  edit: EditState | null,
  slash: ConversationWriting['slash'],
): SlashViewState {
  if (edit || !slash) return NO_SLASH_VIEW;
  const view = slashView(text, selection.end, slash.entries, slash.recents, chosen);
  return view.mode === 'pick' && text === dismissedAt ? NO_SLASH_VIEW : view;
}

export type Submit =
  | { readonly kind: 'none' | 'save' | 'text' | 'media' }
  /** The command's options are missing or wrong. */
  | { readonly kind: 'refused' }
  | { readonly kind: 'invoke'; readonly entry: SlashEntry; readonly args: readonly CommandArg[] }
  | { readonly kind: 'pick'; readonly row: SlashPickRow };

export function submitOf(
  composer: ComposerText,
  edit: EditState | null,
  { slash, textCap }: Pick<ConversationWriting, 'slash' | 'textCap'>,
  media: Omit<SendSituation, 'text'>,
): Submit {
  const { text } = composer;
  const view = commandView(composer, edit, slash);
  if (view.mode === 'args') {
    const { entry, parse } = view;
    return parse.args ? { kind: 'invoke', entry, args: parse.args } : { kind: 'refused' };
  }
  const row = view.mode === 'pick' ? view.rows[0] : undefined;
  if (view.mode === 'pick' && row && slashPicksOnSubmit(row, view.token)) return { kind: 'pick', row };
  if (textBudget(text, textCap).over > 0) return { kind: 'none' };
  if (edit) return { kind: canSaveEdit(edit, text) ? 'save' : 'none' };
  return { kind: sendPlan({ text, ...media }) };
}

/** Whether a caption can be sent as it is: neither too long nor a command. */
export const isReadyCaption = (
  caption: string,
  { slash, textCap }: Pick<ConversationWriting, 'slash' | 'textCap'>,
): boolean => textBudget(caption, textCap).over === 0 && !(slash && caption.trimStart().startsWith('/'));

/** The mentions and the reply that belong to a text; undefined if there are none. */
export function sendOptions(
  text: string,
  picked: readonly Mention[],
  replyTarget: Pick<ThreadMessage, 'id'> | null,
  { mentionCandidates }: Pick<ConversationWriting, 'mentionCandidates'>,
): SendExtras | undefined {
  const mentions = survivingMentions(text.trim(), picked, mentionCandidates);
  if (!mentions && !replyTarget) return undefined;
  return { ...(replyTarget && { replyToId: replyTarget.id }), ...(mentions && { mentions }) };
}
