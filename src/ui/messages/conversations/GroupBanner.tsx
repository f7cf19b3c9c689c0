import { useEffect, useMemo, useState } from 'react';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { AI_POSTS_ON_LINE } from '../../../vocabulary/aiTexts';
import { groupLabel } from '../../../vocabulary/people/names';
import type { Group } from '../../../vocabulary/people/people';
import { createStyles } from '../../createStyles';
import { CANCEL, showAlert } from '../../overlays/alert';
import {
  ackBlockNotice,
  type BlockNoticeAcks,
  loadBlockNoticeAcks,
  unacknowledgedBlocked,
} from '../../people/blockedNotice';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { AiDraftBanner } from './AiCards';
import { BlockedGroupNotice } from './BlockedGroupNotice';

interface GroupBannerProps {
  readonly group: Group;
  readonly selfUserId: string;
  readonly gateway: MobileGateway;
  /** Called when the person has left the group. */
  readonly onLeft: () => void;
}

/** Notices above a group's messages: blocked members, AIs that may post, AI drafts. */
export function GroupBanner({ group, selfUserId, gateway, onLeft }: GroupBannerProps) {
  const { id, ownerId, aiPosts } = group;
  const { blockedHere, stay } = useBlockNotice(gateway, group);
  const knowsAi = useGatewayValue(gateway, (g) => g.features.aiSettings === true);
  const leave = () =>
    showAlert(`Leave ${groupLabel(group, selfUserId)}?`, "You'll stop getting its messages.", [
      CANCEL,
      {
        text: 'Leave',
        style: 'destructive',
        onPress() {
          gateway.groups.leaveGroup(id);
          onLeft();
        },
      },
    ]);
  return (
    <>
      {blockedHere.length > 0 && <BlockedGroupNotice onLeave={leave} onStay={stay} />}
      {knowsAi && aiPosts && ownerId !== selfUserId && <Text style={styles.aiPosts}>{AI_POSTS_ON_LINE}</Text>}
      <AiDraftBanner gateway={gateway} target={{ kind: 'group', groupId: id }} />
    </>
  );
}

/** The blocked members with whom the person hasn't chosen to stay yet. */
function useBlockNotice(gateway: MobileGateway, { id, members }: Group) {
  const blockedIds = useGatewayValue(gateway, (g) => g.people.blockedIds);
  /** Null until the stored acknowledgements are read; before that, every blocked member would look new. */
  const [acks, setAcks] = useState<BlockNoticeAcks | null>(null);
  useEffect(() => {
    let left = false;
    void loadBlockNoticeAcks().then((loaded) => {
      if (!left) setAcks(loaded);
    });
    return () => {
      left = true;
    };
  }, []);
  const blockedHere = useMemo(() => {
    const memberIds = members.map(({ userId }) => userId);
    return acks ? unacknowledgedBlocked(memberIds, blockedIds, acks.get(id)) : [];
  }, [members, blockedIds, acks, id]);
  return { blockedHere, stay: () => setAcks(ackBlockNotice(id, blockedHere)) };
}

const styles = createStyles({
  aiPosts: {
    paddingVertical: space.sm,
    paddingHorizontal: space.lg,
    color: colors.textDim,
    fontSize: typeScale.meta,
  },
});
