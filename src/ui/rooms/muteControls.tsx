// The ways to silence a conversation or a community from its own screen.
import { type ReactNode, useEffect, useReducer, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import {
  ALSO_MUTE_CHANNELS_LABEL,
  CHANNEL_PHONE_NOTICE,
  channelsToMute,
  channelsToUnmute,
  clearConversationMute,
  isMuteActive,
  MUTE_DURATIONS,
  MUTE_FOREVER,
  type MuteScope,
  mutedUntilOf,
  muteScopeHint,
  mutesStore,
  muteToggleLabel,
  muteUntil,
  setConversationMute,
  UNMUTE_WITH_CHANNELS_LABEL,
  unmuteActionLabel,
} from '../../account/mutes';
import { type Cancel, systemClock } from '../../platform/clock';
import { BottomSheet } from '../BottomSheet';
import { pressOnSpace } from '../browserProps';
import type { ThreadMenuRow } from '../conversation/threadTypes';
import { useStore } from '../hooks/useStore';
import { Icon } from '../Icon';
import { IconButton } from '../IconButton';
import { SheetRow } from '../message/SheetRow';
import { Text } from '../Text';
import { colors, iconSize, radius, space, touch, typeScale } from '../theme';

/** Whether the conversation is muted; draws again the moment that its mute ends. */
export function useMuted(convoId: string): boolean {
  const until = useStore(mutesStore).get(convoId) ?? 0;
  const [, drawAgain] = useReducer((n: number) => n + 1, 0);
  useEffect(() => {
    if (!isMuteActive(until) || until >= MUTE_FOREVER) return;
    let cancel: Cancel = () => {};
    // A timer can't be as long as a mute, so it may have to run several times.
    const arm = () => {
      const left = until - systemClock.now();
      if (left > 0) cancel = systemClock.setTimer(left, arm);
      else drawAgain();
    };
    arm();
    return () => cancel();
  }, [until]);
  return isMuteActive(until);
}

export interface MuteControlInput {
  readonly convoId: string;
  /** How the sheet calls what is muted. */
  readonly title: string;
  readonly scope?: MuteScope;
  /** The text channels, which may be muted along with their community. */
  readonly channelIds?: readonly string[];
}

export interface MuteControl {
  readonly muted: boolean;
  readonly open: () => void;
  /** The way in from a thread's menu. */
  readonly menuRow: ThreadMenuRow;
  /** To be drawn beside the screen's content. */
  readonly sheet: ReactNode;
}

const NO_CHANNELS: readonly string[] = [];

export function useMuteControl({
  convoId,
  title,
  scope = 'conversation',
  channelIds = NO_CHANNELS,
}: MuteControlInput): MuteControl {
  const muted = useMuted(convoId);
  // The sheet of one conversation must not go on over the next.
  const [openFor, setOpenFor] = useState<string | null>(null);
  const open = () => setOpenFor(convoId);
  const channels = scope === 'community' ? channelIds : NO_CHANNELS;
  return {
    muted,
    open,
    menuRow: {
      key: 'mute',
      label: muted ? 'Unmute' : 'Mute notifications',
      icon: muted ? 'bellOff' : 'bell',
      testID: 'thread-mute',
      onPress: open,
    },
    sheet: openFor === convoId && (
      <MuteSheet
        title={title}
        muted={muted}
        scope={scope}
        hasChannels={channels.length > 0}
        anyChannelMuted={channelsToUnmute(channels, mutedUntilOf).length > 0}
        onMute={(until, channelsToo) => {
          setConversationMute(convoId, until);
          if (!channelsToo) return;
          for (const id of channelsToMute(channels, mutedUntilOf, until)) setConversationMute(id, until);
        }}
        onUnmute={(channelsToo) => {
          clearConversationMute(convoId);
          if (!channelsToo) return;
          for (const id of channelsToUnmute(channels, mutedUntilOf)) clearConversationMute(id);
        }}
        onClose={() => setOpenFor(null)}
      />
    ),
  };
}

/** The bell of a community. */
export function MuteBell(input: MuteControlInput) {
  const { muted, open, sheet } = useMuteControl(input);
  return (
    <>
      <IconButton
        name={muted ? 'bellOff' : 'bell'}
        variant="plain"
        selected={muted}
        accessibilityLabel={muteToggleLabel(input.title, muted)}
        testID="thread-mute"
        onPress={open}
      />
      {sheet}
    </>
  );
}

interface MuteSheetProps {
  readonly title: string;
  readonly muted: boolean;
  readonly scope: MuteScope;
  readonly hasChannels: boolean;
  readonly anyChannelMuted: boolean;
  readonly onMute: (until: number, channelsToo: boolean) => void;
  readonly onUnmute: (channelsToo: boolean) => void;
  readonly onClose: () => void;
}

function MuteSheet(props: MuteSheetProps) {
  const { title, muted, scope, hasChannels, anyChannelMuted, onMute, onUnmute, onClose } = props;
  const [channelsToo, setChannelsToo] = useState(false);
  const heading = muted ? `${title} is muted` : `Mute ${title}`;
  return (
    <BottomSheet accessibilityLabel={heading} onClose={onClose}>
      <View style={styles.head}>
        <Text role="heading" numberOfLines={1} style={styles.title}>
          {heading}
        </Text>
        <Text style={styles.hint}>{muteScopeHint(scope, muted)}</Text>
        {scope === 'community' && <Text style={styles.hint}>{CHANNEL_PHONE_NOTICE}</Text>}
      </View>
      {muted ? (
        <>
          <SheetRow
            icon="bell"
            label={unmuteActionLabel(scope)}
            testID="mute-unmute"
            onClose={onClose}
            onPress={() => onUnmute(false)}
          />
          {anyChannelMuted && (
            <SheetRow
              icon="bell"
              label={UNMUTE_WITH_CHANNELS_LABEL}
              testID="mute-unmute-all"
              onClose={onClose}
              onPress={() => onUnmute(true)}
            />
          )}
        </>
      ) : (
        <>
          {hasChannels && <ChannelsTick ticked={channelsToo} onChange={setChannelsToo} />}
          {MUTE_DURATIONS.map(({ label, ms }) => (
            <SheetRow
              key={label}
              icon="bellOff"
              label={label}
              testID={`mute-${ms}`}
              onClose={onClose}
              onPress={() => onMute(muteUntil(ms), channelsToo)}
            />
          ))}
        </>
      )}
    </BottomSheet>
  );
}

function ChannelsTick({ ticked, onChange }: { ticked: boolean; onChange: (ticked: boolean) => void }) {
  const flip = () => onChange(!ticked);
  return (
    <Pressable
      role="checkbox"
      aria-checked={ticked}
      testID="mute-also-channels"
      {...pressOnSpace(flip)}
      onPress={flip}
      style={({ pressed }) => [styles.tickRow, pressed && styles.pressed]}
    >
      <View style={[styles.box, ticked && styles.boxTicked]}>
        {ticked && <Icon name="check" size={iconSize.marker} color={colors.onAccent} />}
      </View>
      <Text style={styles.tickLabel}>{ALSO_MUTE_CHANNELS_LABEL}</Text>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  head: { gap: space.xs, paddingHorizontal: space.md, paddingBottom: space.sm },
  title: { color: colors.text, fontSize: typeScale.titleLg, fontWeight: '700' },
  hint: { color: colors.textFaint, fontSize: typeScale.meta, lineHeight: 17 },
  tickRow: {
    minHeight: touch.min,
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.md,
    paddingHorizontal: space.md,
    borderRadius: radius.sm,
  },
  pressed: { backgroundColor: colors.bgElevated },
  box: {
    width: iconSize.md,
    height: iconSize.md,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: 6,
    borderWidth: 2,
    borderColor: colors.controlOff,
  },
  boxTicked: { borderColor: colors.accent, backgroundColor: colors.accent },
  tickLabel: { color: colors.text, fontSize: typeScale.title },
});
