import { memo } from 'react';
import { Pressable, ScrollView, StyleSheet, View } from 'react-native';
import type { CommandStatus } from '../../../../gateway/chats/commandSync';
import { commandUsage, optionTypeLabel } from '../../../../vocabulary/chat/botCommands';
import { keepsFieldFocus } from '../../../browserProps';
import { Avatar } from '../../../controls/Avatar';
import { BarScroller, composerBar } from '../../../controls/BarScroller';
import { HitArea } from '../../../controls/HitArea';
import { createStyles } from '../../../createStyles';
import { Icon } from '../../../Icon';
import { Text, WrittenText } from '../../../Text';
import { colors, iconSize, radius, space, touch, typeScale } from '../../../theme';
import { BOT_SPOKEN, BotChip } from '../../row/BotChip';
import type { SlashSlot } from '../slashArgs';
import type { SlashArgsView, SlashChoiceRow, SlashPickRow, SlashViewState } from '../slashCommands';

interface SlashBarProps {
  readonly view: SlashViewState;
  /** The person has tried to send the command, but its options didn't allow it. */
  readonly tried: boolean;
  readonly status?: CommandStatus;
  /** Always the same function: for another one, every row would be drawn again. */
  readonly onPick: (row: SlashPickRow) => void;
  readonly onChoice: (choice: SlashChoiceRow) => void;
  readonly onDismissList: () => void;
  readonly onDismissStatus: () => void;
}

/** The bot commands above the composer, and the result of the last one. */
export function SlashBar({
  view,
  tried,
  status,
  onPick,
  onChoice,
  onDismissList,
  onDismissStatus,
}: SlashBarProps) {
  return (
    <View style={styles.bar} {...keepsFieldFocus}>
      {view.mode === 'pick' && <PickList rows={view.rows} onPick={onPick} onDismiss={onDismissList} />}
      {view.mode === 'args' && <ArgsCard view={view} tried={tried} onChoice={onChoice} />}
      <View aria-live="polite">
        {/* A command that failed is in the field again. Its error shows although its options are open above. */}
        {status && (view.mode === 'none' || status.tone === 'error') && (
          <StatusLine status={status} onDismiss={onDismissStatus} />
        )}
      </View>
    </View>
  );
}

interface CloseButtonProps {
  readonly label: string;
  readonly testID?: string;
  readonly onPress: () => void;
}

function CloseButton({ label, testID, onPress }: CloseButtonProps) {
  return (
    <Pressable role="button" aria-label={label} testID={testID} onPress={onPress}>
      <HitArea x={14} y={14} />
      <Icon name="close" size={iconSize.sm} color={colors.textFaint} />
    </Pressable>
  );
}

interface PickListProps {
  readonly rows: readonly SlashPickRow[];
  readonly onPick: (row: SlashPickRow) => void;
  readonly onDismiss: () => void;
}

function PickList({ rows, onPick, onDismiss }: PickListProps) {
  return (
    <View style={[composerBar, styles.bar]}>
      <View style={styles.head}>
        <Text role="heading" style={styles.title}>
          Commands
        </Text>
        <CloseButton label="Close the command list" testID="slash-close" onPress={onDismiss} />
      </View>
      <ScrollView
        role="group"
        aria-label="Bot commands"
        nestedScrollEnabled
        keyboardShouldPersistTaps="handled"
        style={styles.list}
      >
        {rows.map((row) => (
          <PickRow key={`${row.entry.botId}:${row.entry.command.name}`} {...row} onPick={onPick} />
        ))}
      </ScrollView>
    </View>
  );
}

/** Memoised, since the rows around it come and go with each letter. */
const PickRow = memo(function PickRow({
  entry,
  recent,
  onPick,
}: SlashPickRow & Pick<PickListProps, 'onPick'>) {
  const { botId, botName, botAvatarAccent, botAvatarUrl, online, command } = entry;
  const stopped = online === false;
  const spoken = [
    `/${command.name}`,
    command.description,
    `from ${botName}, ${BOT_SPOKEN}`,
    recent && 'used here recently',
    stopped && 'not running',
  ];
  return (
    <Pressable
      role="button"
      aria-label={spoken.filter(Boolean).join(', ')}
      testID={`slash-${botName}-${command.name}`}
      onPress={() => onPick({ entry, recent })}
      style={({ pressed }) => [styles.row, pressed && styles.pressed]}
    >
      <Avatar size={26} name={botName} accent={botAvatarAccent} avatarUrl={botAvatarUrl} userId={botId} />
      <View style={styles.command}>
        <Text numberOfLines={1} style={[styles.usage, stopped && styles.stoppedUsage]}>
          {commandUsage(command)}
        </Text>
        <WrittenText numberOfLines={1} style={styles.description}>
          {command.description}
        </WrittenText>
      </View>
      <View style={styles.from}>
        {recent && <Icon name="history" size={14} color={colors.accentText} />}
        {stopped && (
          <Text numberOfLines={1} style={styles.tag}>
            Not running
          </Text>
        )}
        <Text numberOfLines={1} style={styles.botName}>
          {botName}
        </Text>
        <BotChip />
      </View>
    </Pressable>
  );
});

function optionHint({ option }: SlashSlot): string {
  const choices = option.choices?.length ? `: ${option.choices.map(({ name }) => name).join(', ')}` : '';
  const type = `${optionTypeLabel(option) ?? option.type}${choices}${option.required ? '' : ', optional'}`;
  return `${option.name}: ${option.description} (${type})`;
}

/** The help line under a command. An error in the option being typed shows only after the person has tried to send. */
function slashHelp({ entry, parse }: SlashArgsView, tried: boolean): { text: string; error: boolean } {
  const { slots, active, args } = parse;
  const error = tried
    ? parse.error
    : slots.find((slot) => slot.error !== undefined && slot.option.name !== active)?.error;
  if (error !== undefined) return { text: error, error: true };
  const current = slots.find(({ option }) => option.name === active);
  if (current) return { text: optionHint(current), error: false };
  const { name, description } = entry.command;
  return { text: args ? `Tap send to run /${name}` : description, error: false };
}

interface ArgsCardProps {
  readonly view: SlashArgsView;
  readonly tried: boolean;
  readonly onChoice: (choice: SlashChoiceRow) => void;
}

function ArgsCard({ view, tried, onChoice }: ArgsCardProps) {
  const { entry, parse, choices } = view;
  const help = slashHelp(view, tried);
  return (
    <View style={composerBar}>
      <View style={styles.card}>
        <View style={styles.cardHead}>
          <Avatar
            size={18}
            name={entry.botName}
            accent={entry.botAvatarAccent}
            avatarUrl={entry.botAvatarUrl}
            userId={entry.botId}
          />
          <Text numberOfLines={1} style={styles.cardBot}>
            {entry.botName}
          </Text>
          <BotChip />
          <Text style={styles.usage}>/{entry.command.name}</Text>
          {parse.slots.map(({ option, value, error }) => (
            <Text
              key={option.name}
              style={[
                styles.pill,
                value !== undefined && styles.filledPill,
                option.name === parse.active && styles.activePill,
                error !== undefined && styles.badPill,
              ]}
            >
              {option.required ? option.name : `${option.name}?`}
            </Text>
          ))}
        </View>
        <Text aria-live="polite" style={[styles.help, help.error && styles.error]}>
          {help.text}
        </Text>
      </View>
      {choices.length > 0 && (
        <BarScroller contentStyle={styles.choices}>
          {choices.map((choice) => (
            <Pressable
              key={choice.insert}
              role="button"
              aria-label={`${parse.active ?? 'Option'}: ${choice.label}`}
              onPress={() => onChoice(choice)}
              style={({ pressed }) => [styles.choice, pressed && styles.pressed]}
            >
              <HitArea y={6} />
              <Text numberOfLines={1} style={styles.choiceLabel}>
                {choice.label}
              </Text>
            </Pressable>
          ))}
        </BarScroller>
      )}
    </View>
  );
}

function StatusLine({
  status,
  onDismiss,
}: {
  readonly status: CommandStatus;
  readonly onDismiss: () => void;
}) {
  return (
    <View style={[composerBar, styles.status, status.tone === 'error' && styles.badStatus]}>
      <Icon name="slash" size={iconSize.marker} color={colors.textFaint} />
      <Text style={styles.statusText}>{status.text}</Text>
      <CloseButton label="Dismiss" onPress={onDismiss} />
    </View>
  );
}

const styles = createStyles({
  // May shrink, instead of pushing the text field out of a low window.
  bar: { flexShrink: 1, minHeight: 0 },
  head: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'space-between',
    minHeight: 34,
    paddingHorizontal: space.md,
  },
  title: { color: colors.textDim, fontSize: typeScale.meta, fontWeight: '600' },
  list: { flexGrow: 0, flexShrink: 1, maxHeight: 196 },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.sm,
    minHeight: touch.min,
    paddingHorizontal: space.md,
    // The scroller would cut off an outline outside the row.
    outlineOffset: -2,
  },
  pressed: { backgroundColor: colors.bgElevated },
  command: { flex: 1, minWidth: 0 },
  usage: { color: colors.text, fontSize: typeScale.bodyLg, fontWeight: '600' },
  stoppedUsage: { color: colors.textFaint },
  description: { color: colors.textDim, fontSize: typeScale.meta },
  from: { flexDirection: 'row', alignItems: 'center', gap: space.xs, maxWidth: '45%' },
  tag: {
    flexShrink: 0,
    paddingHorizontal: 5,
    borderRadius: 4,
    borderWidth: StyleSheet.hairlineWidth,
    borderColor: colors.controlOff,
    color: colors.textDim,
    fontSize: typeScale.micro,
  },
  botName: { flexShrink: 1, color: colors.textDim, fontSize: typeScale.meta },
  card: { gap: 6, paddingHorizontal: space.md, paddingVertical: space.sm },
  cardHead: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: 6 },
  cardBot: { maxWidth: '40%', color: colors.textDim, fontSize: typeScale.body },
  pill: {
    paddingHorizontal: space.sm,
    paddingVertical: 2,
    borderRadius: radius.pill,
    borderWidth: 1,
    borderColor: colors.border,
    color: colors.textDim,
    fontSize: typeScale.meta,
  },
  filledPill: { backgroundColor: colors.bgInput, color: colors.text },
  activePill: { borderColor: colors.accentText },
  badPill: { borderColor: colors.dangerText, color: colors.dangerText },
  help: { color: colors.textDim, fontSize: typeScale.meta },
  error: { color: colors.dangerText },
  choices: { gap: space.sm, paddingHorizontal: space.md, paddingBottom: space.sm },
  choice: {
    justifyContent: 'center',
    maxWidth: 220,
    minHeight: 36,
    paddingHorizontal: space.md,
    borderRadius: radius.pill,
    backgroundColor: colors.bgInput,
  },
  choiceLabel: { color: colors.text, fontSize: typeScale.body },
  status: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.sm,
    minHeight: 36,
    paddingHorizontal: space.md,
    paddingVertical: 6,
  },
  badStatus: { borderTopWidth: 1, borderColor: colors.danger },
  statusText: { flex: 1, color: colors.textDim, fontSize: typeScale.meta },
});
