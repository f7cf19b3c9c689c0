import { type ReactNode, useEffect, useState } from 'react';
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import { systemClock } from '../../../platform/clock';
import { useLockoutClock } from '../../../state/hooks/lockoutClock';
import { useLatest } from '../../../state/hooks/useLatest';
import type { InvitePreview } from '../../../vocabulary/community/communities';
import { inviteRejectText, PEEK_TIMEOUT_MS } from '../../../vocabulary/community/invites';
import { memberCountLabel } from '../../../vocabulary/people/names';
import { CommunityIcon } from '../../community/CommunityIcon';
import { useInvite } from '../../community/inviteContext';
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import { Icon } from '../../Icon';
import { Text } from '../../Text';
import { colors, iconSize, radius, space, typeScale } from '../../theme';

/** Slightly longer than the timeout of a request: another one before that would be held back. */
const WAIT_MS = PEEK_TIMEOUT_MS + 20;
const JOIN_BUSY_MS = 2500;
const TILE = 40;

interface InviteEmbedProps {
  /** In capitals. */
  readonly code: string;
  /** The message is the person's own. */
  readonly mine?: boolean;
}

/** An invite link in a message as a card: the community it opens, and the way in. */
export const InviteEmbed = ({ code, mine = false }: InviteEmbedProps) => (
  <Embed key={code} code={code} mine={mine} />
);

function Embed({ code, mine }: Required<InviteEmbedProps>) {
  const invite = useInvite();
  const latest = useLatest(invite);
  useEffect(() => latest.current?.ensureInvitePreview(code), [code, latest]);
  const info = invite?.inviteInfoByCode.get(code);
  if (!info) return <Unanswered code={code} mine={mine} />;
  const member =
    info.reason === 'already-member' ||
    (info.communityId !== undefined && invite?.isMember(info.communityId) === true);
  if (!info.valid && !member) return <Refused info={info} mine={mine} />;
  return <Invited info={info} member={member} mine={mine} />;
}

function Unanswered({ code, mine }: Required<InviteEmbedProps>) {
  const invite = useLatest(useInvite());
  const [tries, setTries] = useState(0);
  const [late, setLate] = useState(false);
  // Information that became outdated is dropped while the card is on the screen, and has to be requested again.
  useEffect(() => invite.current?.ensureInvitePreview(code), [code, invite]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each try waits anew
  useEffect(
    () =>
      systemClock.setTimer(WAIT_MS, () => {
        setLate(true);
        invite.current?.ensureInvitePreview(code);
      }),
    [code, tries, invite],
  );
  if (!late) {
    return (
      <Card mine={mine} busy>
        <Lines mine={mine} eyebrow="INVITE" title="Resolving invite…" plain />
      </Card>
    );
  }
  const retry = () => {
    setLate(false);
    setTries(tries + 1);
    invite.current?.peekInvite(code);
  };
  return (
    <Card
      mine={mine}
      button={
        <ActionButton
          label="Try again"
          spoken="Try loading the invite again"
          testID="invite-embed-retry"
          tone="plain"
          onBubble={mine}
          onPress={retry}
        />
      }
    >
      <Cross />
      <Lines mine={mine} eyebrow="INVITE" title="Couldn't load this invite" plain />
    </Card>
  );
}

function Refused({ info, mine }: { readonly info: InvitePreview; readonly mine: boolean }) {
  const { code, reason, lockedUntil } = info;
  const invite = useInvite();
  const now = useLockoutClock(reason === 'locked-out' ? lockedUntil : undefined, () =>
    invite?.ensureInvitePreview(code),
  );
  return (
    <Card mine={mine}>
      <Cross />
      <Lines mine={mine} eyebrow="INVITE" title={inviteRejectText(reason, lockedUntil, now)} plain />
    </Card>
  );
}

interface InvitedProps {
  readonly info: InvitePreview;
  readonly member: boolean;
  readonly mine: boolean;
}

function Invited({ info, member, mine }: InvitedProps) {
  const { code, communityId, name, memberCount } = info;
  const invite = useInvite();
  const [joining, setJoining] = useState(false);
  useEffect(() => {
    if (joining) return systemClock.setTimer(JOIN_BUSY_MS, () => setJoining(false));
  }, [joining]);
  const join = () => {
    setJoining(true);
    invite?.acceptCommunityInvite(code);
  };
  return (
    <Card
      mine={mine}
      button={
        member ? (
          <ActionButton
            label="Joined"
            spoken={`Joined, open ${name || 'community'}`}
            testID="invite-embed-joined"
            tone="plain"
            onBubble={mine}
            disabled={communityId === undefined}
            onPress={() => communityId !== undefined && invite?.openCommunity(communityId)}
          />
        ) : (
          <ActionButton
            label={joining ? 'Joining…' : 'Join'}
            spoken={`Join ${name || 'community'}`}
            testID="invite-embed-join"
            onBubble={mine}
            disabled={joining}
            onPress={join}
          />
        )
      }
    >
      <CommunityIcon
        name={name || '?'}
        accent={info.iconAccent}
        iconUrl={info.iconUrl}
        id={communityId ?? code}
        size={TILE}
      />
      <Lines
        mine={mine}
        eyebrow={member ? "YOU'RE A MEMBER OF" : "YOU'VE BEEN INVITED TO JOIN"}
        title={name || '?'}
        detail={typeof memberCount === 'number' ? memberCountLabel(memberCount) : undefined}
      />
    </Card>
  );
}

interface CardProps {
  readonly mine: boolean;
  readonly busy?: boolean;
  readonly button?: ReactNode;
  readonly children: ReactNode;
}

const LEAST_WIDTH = 240;
/** Width that stays free beside the card on a narrow screen. */
const BESIDE = 150;

function Card({ mine, busy = false, button, children }: CardProps) {
  const minWidth = Math.min(LEAST_WIDTH, useWindowDimensions().width - BESIDE);
  return (
    <View testID="invite-embed" aria-busy={busy} style={[styles.card, { minWidth }, mine && styles.cardMine]}>
      <View style={styles.head}>{children}</View>
      {button}
    </View>
  );
}

const Cross = () => (
  <View style={styles.cross}>
    <Icon name="close" size={iconSize.md} color={colors.textDim} />
  </View>
);

interface LinesProps {
  readonly mine: boolean;
  readonly eyebrow: string;
  readonly title: string;
  readonly detail?: string;
  /** The title is a sentence, not a name. */
  readonly plain?: boolean;
}

const Lines = ({ mine, eyebrow, title, detail, plain = false }: LinesProps) => (
  <View style={styles.lines}>
    <Text style={[styles.eyebrow, mine && styles.faintMine]}>{eyebrow}</Text>
    <Text numberOfLines={2} style={[styles.title, plain && styles.sentence]}>
      {title}
    </Text>
    {detail !== undefined && <Text style={[styles.detail, mine && styles.faintMine]}>{detail}</Text>}
  </View>
);

const styles = createStyles({
  card: {
    gap: 10,
    marginTop: space.sm,
    padding: space.md,
    borderRadius: radius.md,
    borderWidth: StyleSheet.hairlineWidth,
    borderColor: colors.border,
    backgroundColor: 'rgba(0,0,0,0.24)',
  },
  cardMine: { borderColor: 'rgba(255,255,255,0.2)' },
  head: { flexDirection: 'row', alignItems: 'center', gap: 10 },
  cross: {
    width: TILE,
    height: TILE,
    borderRadius: 0.3 * TILE,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: 'rgba(0,0,0,0.28)',
  },
  lines: { flex: 1, gap: 2 },
  eyebrow: { color: colors.textFaint, fontSize: typeScale.badge, fontWeight: '700', letterSpacing: 0.4 },
  faintMine: { color: 'rgba(255,255,255,0.8)' },
  title: { color: colors.text, fontSize: typeScale.title, fontWeight: '700' },
  sentence: { fontSize: typeScale.bodyLg, fontWeight: '500' },
  detail: { color: colors.textDim, fontSize: typeScale.meta },
});
