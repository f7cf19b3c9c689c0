import { useMemo, useState } from 'react';
import type { ProfileTarget } from '../../ui/thread/threadTypes';
import type { ChannelRef } from '../../vocabulary/community/communities';

/** What is open over the tabs. It outlives the shell, which comes and goes around calls. */
export interface OpenPlaces {
  readonly dm: string | null;
  readonly group: string | null;
  readonly channel: ChannelRef | null;
  readonly profile: ProfileTarget | null;
}

export interface OpenPlaceActions {
  openDm(userId: string | null): void;
  openGroup(groupId: string | null): void;
  openChannel(channel: ChannelRef | null): void;
  openProfile(profile: ProfileTarget): void;
  closeProfile(): void;
  closeThread(): void;
}

const NOTHING: OpenPlaces = { dm: null, group: null, channel: null, profile: null };

export function useOpenPlaces(): readonly [OpenPlaces, OpenPlaceActions] {
  const [places, setPlaces] = useState(NOTHING);
  const actions = useMemo((): OpenPlaceActions => {
    const open = (change: Partial<OpenPlaces>) => setPlaces((now) => ({ ...now, ...change }));
    return {
      openDm: (dm) => open({ dm }),
      openGroup: (group) => open({ group }),
      openChannel: (channel) => open({ channel }),
      openProfile: (profile) => open({ profile }),
      closeProfile: () => open({ profile: null }),
      closeThread: () => open({ dm: null, group: null, channel: null }),
    };
  }, []);
  return [places, actions];
}
