import { memo, useEffect, useMemo, useRef, useState } from 'react';
import { useWindowDimensions, View } from 'react-native';
import { hasFocus, inheritFocus } from '../../../platform/input/focus';
import { announce } from '../../../platform/screen/announce';
import { useStore } from '../../../state/hooks/useStore';
import { patch } from '../../../state/store';
import { type TextBudget, textBudget, textCounterLabel, textOverReason } from '../../../vocabulary/text';
import { growsWithText, hasKeyboard, inItsDirection, keepsFieldFocus, onOneLine } from '../../browserProps';
import { HitArea } from '../../controls/HitArea';
import { IconButton } from '../../controls/IconButton';
import { PrivateInput } from '../../controls/PrivateInput';
import { createStyles } from '../../createStyles';
import { EmojiSearchStrip } from '../../emoji/picker/EmojiSearchStrip';
import { Text } from '../../Text';
import { colors, radius, space, typeScale } from '../../theme';
import { AttachArea, type Attaching, useAttaching } from '../attach/AttachArea';
import { paperclipBehaviour, paperclipLabel, sendPlan, trailingTool } from '../attach/attachRules';
import type { MentionCandidate } from '../threadAuthors';
import { useConversation, useConversationFields, useThread, useThreadState } from '../threadContext';
import { EditBanner, ReplyBanner } from './bars/ComposerBanner';
import { FormatBar } from './bars/FormatBar';
import { MentionBar } from './bars/MentionBar';
import { SlashBar } from './bars/SlashBar';
import { bar } from './ComposerOutline';
import { EmojiTool, FormatTool, MediaTool, TOOL } from './ComposerTools';
import type { ComposerState } from './composerField';
import type { ComposerModel } from './composerModel';
import { canSaveEdit } from './editRules';
import { fieldKeys } from './fieldKeys';
import { detectMentionQuery, mentionKey, searchMentions } from './mentionPicks';
import { NO_SLASH_VIEW, type SlashViewState } from './slashCommands';
import { commandView } from './submitRules';
import { useComposer } from './useComposer';

/**
 * Where messages are written. A keystroke draws only this component again. While posting is not allowed, it stays
 * mounted and draws nothing, so that its text is kept.
 */
export const Composer = memo(function Composer() {
  const model = useComposer();
  const canPost = useConversation(({ writing }) => writing.canPost);
  return (
    <>
      <EditReview model={model} />
      {canPost && <OpenComposer model={model} />}
    </>
  );
});

function OpenComposer({ model }: { readonly model: ComposerModel }) {
  const { conversation } = useThread();
  const { slash, textCap, placeholder, mentionCandidates, resolveAuthor } = useConversationFields(
    ({ writing, people }) => ({
      slash: writing.slash,
      textCap: writing.textCap,
      placeholder: writing.placeholder,
      mentionCandidates: writing.mentionCandidates,
      resolveAuthor: people.resolveAuthor,
    }),
  );
  const composer = useStore(model.field.store);
  const edit = useThreadState((state) => state.edit);
  const replyTarget = useThreadState((state) => state.replyTarget);
  const drawer = useThreadState((state) => state.drawer);
  const formatOpen = useThreadState((state) => state.formatOpen);
  const [isTall, setTall] = useState(false);
  const maxHeight = Math.min(FIELD_MAX_HEIGHT, useWindowDimensions().height / 4);

  const isRange = composer.selection.start !== composer.selection.end;
  const view = isRange ? NO_SLASH_VIEW : commandView(composer, edit, slash);
  useCommandsOpened(view, slash?.requestRecents);
  const matches = useMentionMatches(composer, view, mentionCandidates);
  const marked = matches.find((match) => mentionKey(match) === composer.marked);

  const budget = textBudget(composer.text, textCap);
  const isOver = budget.over > 0;
  const attaching = useAttaching(model);
  const attached = useStore(model.attachments.store, ({ tray }) => tray.length);
  const { isPicking: picking, isUploading: uploading } = attaching;
  const { attachable, videos } = attaching.means;
  const canSend = edit
    ? canSaveEdit(edit, composer.text)
    : sendPlan({ text: composer.text, attached, picking, uploading }) !== 'none';
  const cantPress = isOver || !canSend;
  const sendArea = useRef<View>(null);
  const send = () => {
    // Only keys and screen readers focus the button. Once it is disabled, they would start again at the top of the page.
    if (hasFocus(sendArea.current)) model.field.focus();
    model.send();
  };
  const bars = useRef<View>(null);
  // Only keys and screen readers focus the bars above the field, whose buttons go with the choice.
  useEffect(() => inheritFocus(bars.current, model.field.input.current), [model]);
  useEffect(() => {
    if (isOver) announce('Message too long. Shorten it to send.');
  }, [isOver]);

  return (
    <View style={styles.composer}>
      <View ref={bars} style={styles.bars}>
        <AttachArea model={model} attaching={attaching} />
        {replyTarget && !edit && (
          <ReplyBanner target={replyTarget} resolveAuthor={resolveAuthor} onClose={model.cancelReply} />
        )}
        {edit && <EditBanner edit={edit} onClose={model.edits.cancel} />}
        {slash && (
          <SlashBar
            view={view}
            tried={composer.tried}
            status={slash.status}
            onPick={model.pickCommand}
            onChoice={(choice) => view.mode === 'args' && model.pickChoice(choice, view)}
            onDismissList={model.dismissSuggestions}
            onDismissStatus={slash.dismissStatus}
          />
        )}
        <MentionBar matches={matches} marked={marked} onPick={model.pickMention} />
      </View>
      {formatOpen && <FormatBar onApply={model.format} />}
      {budget.showCounter && <LimitLine budget={budget} cap={textCap} />}
      <View style={[bar.row, !budget.showCounter && bar.ruled]}>
        <View
          onLayout={({ nativeEvent }) => setTall(nativeEvent.layout.height > TALL_FROM)}
          style={[bar.field, isTall && styles.tallField, conversation.isSecret && styles.secretField]}
        >
          <EmojiTool drawer={drawer} onPress={model.toggleEmoji} />
          <PrivateInput
            ref={model.field.input}
            multiline
            numberOfLines={1}
            value={composer.text}
            selection={composer.forced ?? undefined}
            onChangeText={model.field.type}
            onSelectionChange={({ nativeEvent }) => model.field.select(nativeEvent.selection)}
            // With a real keyboard, people type on between two emoji.
            onFocus={hasKeyboard && drawer === 'browse' ? undefined : model.focused}
            editable={!edit?.loading}
            placeholder={edit ? 'Edit your message' : placeholder}
            placeholderTextColor={colors.placeholder}
            disableFullscreenUI
            testID="composer-input"
            style={[
              styles.input,
              { maxHeight },
              growsWithText,
              inItsDirection(composer.text),
              composer.text === '' && onOneLine,
            ]}
            {...fieldKeys({
              Enter: () => {
                if (marked) model.pickMention(marked);
                else model.send();
                return true;
              },
              Escape: () => model.stepBack(matches, view),
              Tab: () => model.complete(marked ? [marked] : matches, view),
              ArrowUp: () => model.markMention(matches, -1),
              ArrowDown: () => model.markMention(matches, 1),
            })}
          />
          {!edit && <AttachButton attaching={attaching} />}
          {!edit && trailingTool({ fmtOpen: formatOpen, attachable, draft: composer.text }) === 'camera' ? (
            <MediaTool
              tool="camera"
              label={videos ? 'Take a photo or video' : 'Take a photo'}
              disabled={attaching.isFull}
              busy={attaching.busy}
              onPress={model.camera.open}
            />
          ) : (
            <FormatTool isOpen={formatOpen} onPress={model.toggleFormat} />
          )}
        </View>
        <View ref={sendArea} {...keepsFieldFocus}>
          <IconButton
            name={edit ? 'check' : 'send'}
            variant="accent"
            size={TOOL}
            glyphSize={20}
            disabled={cantPress}
            accessibilityLabel={edit ? 'Save changes' : 'Send'}
            accessibilityHint={textOverReason(budget)}
            testID="composer-send"
            onPress={send}
          />
          {/* Catches presses on the disabled button. They cause no event, but would take the focus from the text field. */}
          {cantPress && <HitArea x={space.xs} y={space.xs} />}
        </View>
      </View>
      {drawer === 'search' && <EmojiSearchStrip onPick={model.insertEmoji} onBack={model.browseEmoji} />}
    </View>
  );
}

/** Opens the one way to attach something, or lets the person choose among several. */
function AttachButton({ attaching }: { readonly attaching: Attaching }) {
  const { state } = useThread();
  const { actions, means, busy, isFull, run } = attaching;
  const [only] = actions;
  if (!only) return null;
  const alwaysOpens = actions.some(({ fileMode }) => fileMode === 'transfer');
  const isDirect = paperclipBehaviour(actions) === 'direct';
  return (
    <MediaTool
      tool="attach"
      label={paperclipLabel(actions, means.videos)}
      disabled={isFull && !alwaysOpens}
      busy={busy && !alwaysOpens}
      onPress={() => (isDirect ? run(only) : patch(state, { attachOpen: true }))}
    />
  );
}

/** Draws nothing. Has the open edit and the saved ones checked whenever something changes that may settle them. */
function EditReview({ model }: { readonly model: ComposerModel }) {
  const editId = useThreadState(({ edit }) => edit?.id);
  const around = useConversationFields(({ history, writing, longText }) => ({
    messages: history.messages,
    hasMore: history.hasMore,
    hasMoreNewer: history.hasMoreNewer,
    canPost: writing.canPost,
    rejections: longText?.editRejections,
  }));
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these may settle an edit
  useEffect(() => model.edits.review(), [model, around, editId]);
  return null;
}

/** Calls `onOpen` each time the commands come into view. */
function useCommandsOpened({ mode }: SlashViewState, onOpen: (() => void) | undefined): void {
  const isOpen = mode !== 'none';
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new handler is no new opening
  useEffect(() => {
    if (isOpen) onOpen?.();
  }, [isOpen]);
}

const NOBODY: readonly MentionCandidate[] = [];

function useMentionMatches(
  { text, selection, dismissedAt }: ComposerState,
  view: SlashViewState,
  candidates: readonly MentionCandidate[],
): readonly MentionCandidate[] {
  const isHidden =
    candidates.length === 0 ||
    text === dismissedAt ||
    selection.start !== selection.end ||
    view.mode === 'pick' ||
    (view.mode === 'args' && view.choices.length > 0);
  const query = isHidden ? undefined : detectMentionQuery(text, selection.end)?.query;
  return useMemo(
    () => (query === undefined ? NOBODY : searchMentions(candidates, query)),
    [candidates, query],
  );
}

const LimitLine = ({ budget, cap }: { readonly budget: TextBudget; readonly cap: number }) => (
  <View testID="composer-limit" style={[styles.limit, bar.ruled]}>
    <Text style={[styles.limitText, styles.reason, styles.over]}>{textOverReason(budget)}</Text>
    <Text style={[styles.limitText, budget.over > 0 && [styles.over, styles.bold]]}>
      {textCounterLabel(budget, cap)}
    </Text>
  </View>
);

/** In a low window, this leaves some room for the message being answered. */
const FIELD_MAX_HEIGHT = 120;
/** A field higher than this has more than one line. */
const TALL_FROM = 48;

const styles = createStyles({
  composer: { flexShrink: 1, minHeight: 0 },
  // In a low window, each bar gives way on its own.
  bars: { display: 'contents' } as object,
  tallField: { borderRadius: radius.md },
  secretField: { borderWidth: 1, borderColor: colors.accentText },
  input: {
    flex: 1,
    minWidth: 96,
    minHeight: TOOL,
    paddingVertical: 10,
    color: colors.text,
    fontSize: typeScale.title,
    lineHeight: 20,
    outlineStyle: 'solid',
    outlineWidth: 0,
  },
  limit: {
    flexDirection: 'row',
    justifyContent: 'space-between',
    gap: space.md,
    paddingHorizontal: space.lg,
    paddingTop: space.sm,
  },
  limitText: { flexShrink: 0, color: colors.textFaint, fontSize: typeScale.meta },
  reason: { flexShrink: 1 },
  over: { color: colors.dangerText },
  bold: { fontWeight: '700' },
});
