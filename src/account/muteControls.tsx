import { type ReactNode, useCallback, useState, useSyncExternalStore } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { type Cancel, systemClock } from '../platform/clock';
import { BottomSheet } from '../ui/BottomSheet';
import { pressOnSpace } from '../ui/browserProps';
import type { ThreadMenuRow } from '../ui/conversation/threadTypes';
import { Icon, type IconName } from '../ui/Icon';
import { IconButton } from '../ui/IconButton';
import { Text } from '../ui/Text';
import { colors, iconSize, radius, space, touch, typeScale } from '../ui/theme';
import {
  ALSO_MUTE_CHANNELS_LABEL,
  CHANNEL_PHONE_NOTICE,
  channelsToMute,
  channelsToUnmute,
  clearConversationMute,
  MUTE_DURATIONS,
  MUTE_FOREVER,
  type MuteScope,
  mutedUntilOf,
  muteScopeHint,
  muteToggleLabel,
  muteUntil,
  onMutesChanged,
  setConversationMute,
  UNMUTE_WITH_CHANNELS_LABEL,
  unmuteActionLabel,
} from './mutes';

/** Tells of every change of the mute, its end included. */
function followMute(key: string | undefined, changed: () => void): Cancel {
  if (!key) return () => {};
  let cancel: Cancel = () => {};
  const arm = () => {
    cancel();
    const until = mutedUntilOf(key);
    const ends = until > 0 && until < MUTE_FOREVER;
    cancel = ends ? systemClock.setTimer(until - systemClock.now(), refresh) : () => {};
  };
  // A timer may come early: it takes no more than some weeks at once.
  const refresh = () => {
    arm();
    changed();
  };
  arm();
  const leave = onMutesChanged(refresh);
  return () => {
    cancel();
    leave();
  };
}

export interface ConversationMute {
  readonly muted: boolean;
  /** 0 when it is not muted. */
  readonly mutedUntil: number;
  mute(until: number): void;
  unmute(): void;
}

/** Without a key nothing is muted, and muting does nothing. */
export function useConversationMute(key: string | undefined): ConversationMute {
  const subscribe = useCallback((changed: () => void) => followMute(key, changed), [key]);
  const mutedUntil = useSyncExternalStore(subscribe, () => (key ? mutedUntilOf(key) : 0));
  return {
    mutedUntil,
    muted: mutedUntil > 0,
    mute(until) {
      if (key) setConversationMute(key, until);
    },
    unmute() {
      if (key) clearConversationMute(key);
    },
  };
}

export interface MuteTarget {
  /** The mute key; the controls do nothing without one. */
  readonly convoId: string | undefined;
  readonly title: string;
  readonly scope?: MuteScope;
  /** The text channels of a community. */
  readonly channelIds?: readonly string[];
}

export interface MuteControl {
  readonly muted: boolean;
  open(): void;
  readonly menuRow: ThreadMenuRow;
  /** To be drawn beside the screen's content. */
  readonly sheet: ReactNode;
}

const NO_CHANNELS: readonly string[] = [];

export function useMuteControl(target: MuteTarget): MuteControl {
  const { convoId, title, scope = 'conversation' } = target;
  const channelIds = (scope === 'community' && target.channelIds) || NO_CHANNELS;
  const { muted, mute, unmute } = useConversationMute(convoId);
  const [isOpen, setIsOpen] = useState(false);
  const open = () => setIsOpen(true);

  const muteAll = (until: number, channelsToo: boolean) => {
    mute(until);
    if (!channelsToo) return;
    for (const id of channelsToMute(channelIds, mutedUntilOf, until)) setConversationMute(id, until);
  };
  const unmuteAll = (channelsToo: boolean) => {
    unmute();
    if (channelsToo) channelsToUnmute(channelIds, mutedUntilOf).forEach(clearConversationMute);
  };

  return {
    muted,
    open,
    menuRow: {
      key: 'mute',
      label: muted ? 'Unmute' : 'Mute notifications',
      icon: bellIcon(muted),
      onPress: open,
      testID: 'thread-mute',
    },
    sheet: isOpen && (
      <MuteSheet
        title={title}
        muted={muted}
        scope={scope}
        onMute={muteAll}
        onUnmute={unmuteAll}
        onClose={() => setIsOpen(false)}
        hasChannels={channelIds.length > 0}
        anyChannelMuted={channelsToUnmute(channelIds, mutedUntilOf).length > 0}
      />
    ),
  };
}

const bellIcon = (muted: boolean): IconName => (muted ? 'bellOff' : 'bell');

/** The bell of a community, with its sheet. */
export function MuteBell(target: MuteTarget) {
  const { muted, open, sheet } = useMuteControl(target);
  return (
    <>
      <IconButton
        variant="plain"
        name={bellIcon(muted)}
        selected={muted}
        accessibilityLabel={muteToggleLabel(target.title, muted)}
        testID="thread-mute"
        onPress={open}
      />
      {sheet}
    </>
  );
}

export interface MuteSheetProps {
  title: string;
  muted: boolean;
  scope: MuteScope;
  onMute: (until: number, channelsToo: boolean) => void;
  onUnmute: (channelsToo: boolean) => void;
  onClose: () => void;
  hasChannels?: boolean;
  anyChannelMuted: boolean;
}

export function MuteSheet(props: MuteSheetProps) {
  const { title, muted, scope, onClose } = props;
  const heading = muted ? `${title} is muted` : `Mute ${title}`;
  return (
    <BottomSheet onClose={onClose} accessibilityLabel={heading} scrollable>
      <View style={styles.head}>
        <Text role="heading" numberOfLines={1} style={styles.title}>
          {heading}
        </Text>
        <Text style={styles.hint}>{muteScopeHint(scope, muted)}</Text>
        {scope === 'community' && <Text style={styles.hint}>{CHANNEL_PHONE_NOTICE}</Text>}
      </View>
      {muted ? <UnmuteRows {...props} /> : <MuteRows {...props} />}
    </BottomSheet>
  );
}

function UnmuteRows({ scope, anyChannelMuted, onUnmute, onClose }: MuteSheetProps) {
  const unmute = (channelsToo: boolean) => () => {
    onClose();
    onUnmute(channelsToo);
  };
  return (
    <>
      <SheetRow icon="bell" label={unmuteActionLabel(scope)} testID="mute-unmute" onPress={unmute(false)} />
      {scope === 'community' && anyChannelMuted && (
        <SheetRow
          icon="bell"
          label={UNMUTE_WITH_CHANNELS_LABEL}
          testID="mute-unmute-all"
          onPress={unmute(true)}
        />
      )}
    </>
  );
}

function MuteRows({ scope, hasChannels = false, onMute, onClose }: MuteSheetProps) {
  const [ticked, setTicked] = useState(false);
  const offersChannels = scope === 'community' && hasChannels;
  const flip = () => setTicked(!ticked);
  return (
    <>
      {offersChannels && (
        <>
          <Pressable
            role="checkbox"
            aria-checked={ticked}
            {...pressOnSpace(flip)}
            testID="mute-also-channels"
            onPress={flip}
            style={rowStyle}
          >
            <View style={[styles.box, ticked && styles.boxTicked]}>
              {ticked && <Icon name="check" size={14} color={colors.onAccent} />}
            </View>
            <Text style={styles.label}>{ALSO_MUTE_CHANNELS_LABEL}</Text>
          </Pressable>
          <View style={styles.divider} />
        </>
      )}
      {MUTE_DURATIONS.map(({ label, ms }) => (
        <SheetRow
          key={label}
          label={label}
          testID={`mute-${ms}`}
          onPress={() => {
            onClose();
            onMute(muteUntil(ms), ticked && offersChannels);
          }}
        />
      ))}
    </>
  );
}

interface SheetRowProps {
  icon?: IconName;
  label: string;
  testID: string;
  onPress: () => void;
}

const SheetRow = ({ icon, label, testID, onPress }: SheetRowProps) => (
  <Pressable role="button" testID={testID} onPress={onPress} style={rowStyle}>
    {icon && <Icon name={icon} size={iconSize.md} color={colors.textDim} />}
    <Text style={styles.label}>{label}</Text>
  </Pressable>
);

const rowStyle = ({ pressed }: { pressed: boolean }) => [styles.row, pressed && styles.rowPressed];

const styles = StyleSheet.create({
  head: { gap: space.xs, paddingHorizontal: space.md, paddingBottom: space.sm },
  title: { color: colors.text, fontSize: typeScale.titleLg, fontWeight: '700' },
  hint: { color: colors.textDim, fontSize: typeScale.body, lineHeight: 18 },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: space.md,
    minHeight: touch.min,
    paddingHorizontal: space.md,
    borderRadius: radius.sm,
  },
  rowPressed: { backgroundColor: colors.bgElevated },
  divider: {
    height: StyleSheet.hairlineWidth,
    marginVertical: space.xs,
    marginHorizontal: space.md,
    backgroundColor: colors.border,
  },
  label: { flexShrink: 1, color: colors.text, fontSize: typeScale.title },
  box: {
    width: 22,
    height: 22,
    borderRadius: 6,
    borderWidth: 2,
    borderColor: colors.controlOff,
    alignItems: 'center',
    justifyContent: 'center',
  },
  boxTicked: { borderColor: colors.accent, backgroundColor: colors.accent },
});
