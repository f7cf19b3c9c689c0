// The ways to silence a conversation or a community from its own screen.
import { type ReactNode, useEffect, useReducer, useState } from 'react';
import {
  channelsToMute,
  channelsToUnmute,
  clearConversationMute,
  isMuteActive,
  MUTE_FOREVER,
  type MuteScope,
  mutedUntilOf,
  mutesStore,
  muteToggleLabel,
  setConversationMute,
} from '../../../account/notices/mutes';
import { type Cancel, systemClock } from '../../../platform/clock';
import { useStore } from '../../../state/hooks/useStore';
import { IconButton } from '../../controls/IconButton';
import type { ThreadMenuRow } from '../../thread/sheets/ThreadMenuSheet';
import { MuteSheet } from './MuteSheet';

/** Whether the conversation is muted; draws again the moment that its mute ends. */
function useMuted(convoId: string): boolean {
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

interface MuteControl {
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
