// Muting a conversation or a community from its own screen.
import { type ReactNode, useEffect, useReducer, useState } from 'react';
import {
  channelsToMute,
  channelsToUnmute,
  isMuteActive,
  MUTE_FOREVER,
  type MuteScope,
  muteToggleLabel,
} from '../../../account/notifications/mutes';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { type Cancel, systemClock } from '../../../platform/clock';
import { useStore } from '../../../state/hooks/useStore';
import { IconButton } from '../../controls/IconButton';
import type { ThreadMenuRow } from '../../thread/sheets/ThreadMenuSheet';
import { MuteSheet } from './MuteSheet';

type MuteGateway = Pick<MobileGateway, 'subscribe'> & {
  readonly conversations: Pick<MobileGateway['conversations'], 'mutes' | 'mute'>;
};

/** Whether the conversation is muted. Renders again when the mute ends. */
function useMuted(gateway: MuteGateway, convoId: string): boolean {
  const { subscribe } = gateway;
  const until = useStore({ get: () => gateway.conversations.mutes.get(convoId) ?? 0, subscribe });
  const [, drawAgain] = useReducer((n: number) => n + 1, 0);
  useEffect(() => {
    if (!isMuteActive(until) || until >= MUTE_FOREVER) return;
    let cancel: Cancel = () => {};
    // A mute can last longer than a single timer, so a new one is set for what is left.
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
  readonly gateway: MuteGateway;
  readonly convoId: string;
  /** The name of the conversation or community, for the sheet. */
  readonly title: string;
  readonly scope?: MuteScope;
  /** The community's text channels, which can be muted along with it. */
  readonly channelIds?: readonly string[];
}

interface MuteControl {
  readonly muted: boolean;
  readonly open: () => void;
  /** Opens the sheet from a thread's menu. */
  readonly menuRow: ThreadMenuRow;
  /** Has to be rendered beside the screen's content. */
  readonly sheet: ReactNode;
}

const NO_CHANNELS: readonly string[] = [];

export function useMuteControl({
  gateway,
  convoId,
  title,
  scope = 'conversation',
  channelIds = NO_CHANNELS,
}: MuteControlInput): MuteControl {
  const muted = useMuted(gateway, convoId);
  // The conversation that the sheet was opened for: it must not stay open when the screen changes to another one.
  const [openFor, setOpenFor] = useState<string | null>(null);
  const open = () => setOpenFor(convoId);
  const untilOf = (id: string) => gateway.conversations.mutes.get(id) ?? 0;
  const { mute } = gateway.conversations;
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
        anyChannelMuted={channelsToUnmute(channels, untilOf).length > 0}
        onMute={(until, channelsToo) => {
          mute(convoId, until);
          if (!channelsToo) return;
          for (const id of channelsToMute(channels, untilOf, until)) mute(id, until);
        }}
        onUnmute={(channelsToo) => {
          mute(convoId, 0);
          if (!channelsToo) return;
          for (const id of channelsToUnmute(channels, untilOf)) mute(id, 0);
        }}
        onClose={() => setOpenFor(null)}
      />
    ),
  };
}

/** The button with which a community is muted. */
export function MuteBell(input: MuteControlInput) {
  const { muted, open, sheet } = useMuteControl(input);
  return (
    <>
      <IconButton
        name={muted ? 'bellOff' : 'bell'}
        variant="plain"
        {...(muted && { accessibilityHint: 'Muted' })}
        accessibilityLabel={muteToggleLabel(input.title, muted)}
        testID="thread-mute"
        onPress={open}
      />
      {sheet}
    </>
  );
}
