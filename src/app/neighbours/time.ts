// What the app takes from the companies' time module. It has no screens yet, and nothing leads there.
import type { ComponentType } from 'react';
import type { MobileGateway } from '../../phone/mobileGateway';
import type { Community } from '../../vocabulary/community/communities';
import type { TimePlace } from '../shell/shellView';

interface TimeScreenProps {
  readonly community: Community;
  readonly selfUserId: string;
  readonly gateway: MobileGateway;
  readonly onBack: () => void;
}

export interface TimeScreens {
  /** What waits for this person's decision in a company. */
  useTimeInbox(gateway: MobileGateway, communityId: string): { readonly items: readonly unknown[] };
  readonly MyTimeScreen: ComponentType<TimeScreenProps>;
  readonly ApprovalsScreen: ComponentType<
    TimeScreenProps & {
      readonly focusRequestId: string | null;
      readonly focusIntent?: TimePlace['focusIntent'];
      readonly focusTapSeq?: number;
      readonly onOpenMyTime: () => void;
    }
  >;
}

export const timeScreens = null as TimeScreens | null;
