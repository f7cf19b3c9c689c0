import { useEffect, useMemo, useState } from 'react';
import { StyleSheet, TextInput, View } from 'react-native';
import { announce } from '../../../platform/announce';
import { useStore } from '../../../state/hooks/useStore';
import { MAX_TEXT_LEN } from '../../../vocabulary/limits';
import { type TextBudget, textBudget, textCounterLabel, textOverReason } from '../../../vocabulary/text';
import { growsWithText, keepsFieldFocus } from '../../browserProps';
import { IconButton } from '../../controls/IconButton';
import { EmojiSearchStrip } from '../../emoji/picker/EmojiSearchStrip';
import { Text } from '../../Text';
import { colors, radius, space, typeScale } from '../../theme';
import type { ComposerMedia } from '../media/mediaSend';
import { type ThreadPieceProps, useThreadState } from '../threadContext';
import type { MentionCandidate, ThreadScreenProps } from '../threadTypes';
import { EditBanner, ReplyBanner } from './bars/ComposerBanner';
import { FormatBar } from './bars/FormatBar';
import { MentionBar } from './bars/MentionBar';
import { SlashBar } from './bars/SlashBar';
import { AttachTool, CameraTool, EmojiTool, FormatTool, TOOL } from './ComposerTools';
import type { ComposerModel, ComposerState } from './composerModel';
import { sendPlan, trailingTool } from './composerRules';
import { canSaveEdit } from './editRules';
import { fieldKeys } from './fieldKeys';
import { detectMentionQuery, searchMentions } from './mentionPicks';
import { NO_SLASH_VIEW, type SlashViewState } from './slashCommands';
import { commandView } from './submitRules';
import { useComposer } from './useComposer';

/** Where messages are written. What stands in it changes with each keystroke, and only it is drawn again. */
export function Composer({ screen }: ThreadPieceProps) {
  const { model, media } = useComposer(screen);
  return screen.canPost === false ? null : <OpenComposer model={model} media={media} screen={screen} />;
}

interface OpenComposerProps extends ThreadPieceProps {
  readonly model: ComposerModel;
  readonly media: ComposerMedia;
}

function OpenComposer({ model, media, screen }: OpenComposerProps) {
  const { slash, resolveAuthor, textCap = MAX_TEXT_LEN } = screen;
  const composer = useStore(model.store);
  const edit = useThreadState((state) => state.edit);
  const replyTarget = useThreadState((state) => state.replyTarget);
  const drawer = useThreadState((state) => state.drawer);
  const formatOpen = useThreadState((state) => state.formatOpen);
  const [isTall, setTall] = useState(false);

  const isRange = composer.selection.start !== composer.selection.end;
  const view = isRange ? NO_SLASH_VIEW : commandView(composer, edit, screen);
  useCommandsOpened(view, slash?.onOpen);
  const matches = useMentionMatches(composer, view, screen.mentionCandidates);

  const budget = textBudget(composer.text, textCap);
  const isOver = budget.over > 0;
  useEffect(() => {
    if (isOver) announce('Message too long. Shorten it to send.');
  }, [isOver]);

  const { Tray } = media;
  return (
    <View>
      {Tray && !edit && <Tray />}
      {replyTarget && !edit && (
        <ReplyBanner target={replyTarget} resolveAuthor={resolveAuthor} onClose={model.cancelReply} />
      )}
      {edit && <EditBanner edit={edit} onClose={model.cancelEdit} />}
      {slash && (
        <SlashBar
          view={view}
          tried={composer.tried}
          status={slash.status}
          onPick={(row) => view.mode === 'pick' && model.pickCommand(row, view)}
          onChoice={(choice) => view.mode === 'args' && model.pickChoice(choice, view)}
          onDismissList={model.dismissCommands}
          onDismissStatus={slash.onDismissStatus}
        />
      )}
      <MentionBar matches={matches} onPick={model.pickMention} />
      {formatOpen && <FormatBar onApply={model.format} />}
      {budget.showCounter && <LimitLine budget={budget} cap={textCap} />}
      <View style={[styles.row, !budget.showCounter && styles.ruled]}>
        <View
          onLayout={({ nativeEvent }) => setTall(nativeEvent.layout.height > TALL_FROM)}
          style={[styles.field, isTall && styles.tallField, screen.secret && styles.secretField]}
        >
          <EmojiTool drawer={drawer} onPress={model.toggleEmoji} />
          <TextInput
            ref={model.field}
            multiline
            numberOfLines={1}
            value={composer.text}
            selection={composer.forced ?? undefined}
            onChangeText={model.type}
            onSelectionChange={({ nativeEvent }) => model.select(nativeEvent.selection)}
            onFocus={model.focused}
            editable={!edit?.loading}
            placeholder={edit ? 'Edit your message' : screen.placeholder}
            placeholderTextColor={colors.placeholder}
            disableFullscreenUI
            testID="composer-input"
            style={[styles.input, growsWithText]}
            {...fieldKeys({
              Enter: () => {
                model.send();
                return true;
              },
              Escape: () => model.stepBack(view),
              Tab: () => model.complete(matches, view),
            })}
          />
          {!edit && <AttachTool media={media} onAttachFile={screen.onAttachFile} />}
          {!edit &&
          trailingTool({ attachable: media.attachable, draft: composer.text, fmtOpen: formatOpen }) ===
            'camera' ? (
            <CameraTool media={media} />
          ) : (
            <FormatTool isOpen={formatOpen} onPress={model.toggleFormat} />
          )}
        </View>
        <View {...keepsFieldFocus}>
          <IconButton
            name={edit ? 'check' : 'send'}
            variant="accent"
            size={TOOL}
            glyphSize={20}
            disabled={
              isOver ||
              (edit
                ? !canSaveEdit(edit, composer.text)
                : sendPlan({ ...media.situation, raw: composer.text }).kind === 'none')
            }
            accessibilityLabel={edit ? 'Save changes' : 'Send'}
            accessibilityHint={textOverReason(budget)}
            testID="composer-send"
            onPress={model.send}
          />
        </View>
      </View>
      {drawer === 'search' && <EmojiSearchStrip onPick={model.insertEmoji} onBack={model.browseEmoji} />}
    </View>
  );
}

/** Tells each time the commands come into view. */
function useCommandsOpened({ mode }: SlashViewState, onOpen: (() => void) | undefined): void {
  const isOpen = mode !== 'none';
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new handler is no new opening
  useEffect(() => {
    if (isOpen) onOpen?.();
  }, [isOpen]);
}

const NOBODY: readonly MentionCandidate[] = [];

function useMentionMatches(
  { text, selection }: ComposerState,
  view: SlashViewState,
  candidates: ThreadScreenProps['mentionCandidates'] = NOBODY,
): readonly MentionCandidate[] {
  const isHidden =
    candidates.length === 0 ||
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
  <View testID="composer-limit" style={[styles.limit, styles.ruled]}>
    <Text style={[styles.limitText, styles.over]}>{textOverReason(budget)}</Text>
    <Text style={[styles.limitText, budget.over > 0 && [styles.over, styles.bold]]}>
      {textCounterLabel(budget, cap)}
    </Text>
  </View>
);

const FIELD_MAX_HEIGHT = 120;
/** A field higher than this has more than one line. */
const TALL_FROM = 48;

const styles = StyleSheet.create({
  row: {
    flexDirection: 'row',
    alignItems: 'flex-end',
    gap: space.sm,
    paddingHorizontal: space.sm,
    paddingVertical: space.sm,
  },
  ruled: { borderTopWidth: StyleSheet.hairlineWidth, borderTopColor: colors.border },
  field: {
    flex: 1,
    minWidth: 0,
    flexDirection: 'row',
    alignItems: 'flex-end',
    minHeight: TOOL,
    borderRadius: TOOL / 2,
    backgroundColor: colors.bgInput,
  },
  tallField: { borderRadius: radius.md },
  secretField: { borderWidth: 1, borderColor: colors.accentText },
  input: {
    flex: 1,
    minWidth: 0,
    minHeight: TOOL,
    maxHeight: FIELD_MAX_HEIGHT,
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
  limitText: { color: colors.textFaint, fontSize: typeScale.meta },
  over: { color: colors.dangerText },
  bold: { fontWeight: '700' },
});
