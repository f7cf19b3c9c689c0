/*
 * Shows the community behind an invite code as a card, by looking up the code's preview in the
 * invite store and drawing the state it finds. While the store has no preview, the card waits and
 * then offers a retry. A preview that is not valid gives a refusal, unless the person is already a
 * member; otherwise the community appears with a button to join or open it. The calls that ask for
 * a preview or join hand nothing back here: their outcome shows once the store's preview or
 * membership changes. Keying the inner component by code gives another code fresh local state.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { systemClock } from '../../platform/clock';
import type { InvitePreview } from '../../vocabulary/communities';
import { inviteRejectText, PEEK_TIMEOUT_MS } from '../../vocabulary/invites';
import { memberCountLabel } from '../../vocabulary/names';
import { useLatest } from '../hooks/useLatest';
import { Icon } from '../Icon';
import { useLockoutClock } from '../lockoutClock';
import { useInvite } from '../stores/inviteContext';
import { Text } from '../Text';
import { colors, iconSize, radius, space, typeScale } from '../theme';
import { CommunityIcon } from './CommunityIcon';

/** A moment more than an answer may take: until then a second question would be held back. */
const WAIT_MS = PEEK_TIMEOUT_MS + 20;
/**
 * Nothing here waits for the outcome of a join, so the button is freed after this many
 * milliseconds, answered or not.
 */
const JOIN_BUSY_MS = 2500;
/**
 * Shared by the community icon and the cross, so that the lines beside either start at the same
 * place.
 */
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
  // The store is read through `latest` and is not itself a dependency, so a change in the store
  // does not by itself ask again.
  useEffect(() => latest.current?.ensureInvitePreview(code), [code, latest]);
  const info = invite?.inviteInfoByCode.get(code);
  if (!info) return <Unanswered code={code} mine={mine} />;
  // Either sign is enough. The preview may say so itself, or the store may know the community: a
  // card whose preview was fetched before the person joined thus turns to "Joined" without a new
  // preview.
  const member =
    info.reason === 'already-member' ||
    (info.communityId !== undefined && invite?.isMember(info.communityId) === true);
  // Membership outranks validity: a preview with `valid` false and the reason "already-member"
  // still gets the full card, with its button to open the community.
  if (!info.valid && !member) return <Refused info={info} mine={mine} />;
  return <Invited info={info} member={member} mine={mine} />;
}

/**
 * Goes from waiting to late when the timer fires, and back to waiting on a retry. It has no
 * success state of its own: once a preview is in the store, `Embed` draws another component in its
 * place.
 */
function Unanswered({ code, mine }: Required<InviteEmbedProps>) {
  const invite = useLatest(useInvite());
  // Its value is not shown; a new number only makes the effect below run again and start another
  // timer.
  const [tries, setTries] = useState(0);
  const [late, setLate] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each try waits anew
  useEffect(
    () =>
      systemClock.setTimer(WAIT_MS, () => {
        // As the wait ends the card offers the retry and also asks once more by itself, so a late
        // answer can still replace it without a press.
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
  // All three steps are needed: `late` brings back the waiting card, the raised count (0 to 1 on
  // the first retry) starts a new timer, and the peek asks anew. With the count unchanged no timer
  // would run, and an unanswered card would stay on "Resolving invite…".
  const retry = () => {
    setLate(false);
    setTries(tries + 1);
    invite.current?.peekInvite(code);
  };
  return (
    <Card
      mine={mine}
      button={
        <CardButton
          label="Try again"
          spoken="Try loading the invite again"
          testID="invite-embed-retry"
          look={mine ? 'quietMine' : 'quiet'}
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
  // Only a lockout hands the clock an end time; other reasons pass undefined. `now` goes into the
  // text along with `lockedUntil`, and the callback asks for the preview again, whose answer comes
  // back through `Embed`.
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
  // The name may be empty: the card then shows "?" and the spoken labels say "community". A count
  // of 0 is still a number and is shown; only a missing count drops the line.
  const { code, communityId, name, memberCount } = info;
  const invite = useInvite();
  const [joining, setJoining] = useState(false);
  // The timer's return value serves as the effect's cleanup, run when `joining` changes or the
  // card goes away.
  useEffect(() => {
    if (joining) return systemClock.setTimer(JOIN_BUSY_MS, () => setJoining(false));
  }, [joining]);
  const join = () => {
    setJoining(true);
    invite?.acceptCommunityInvite(code);
  };
  // Someone known as a member only by the preview's reason may have no `communityId`. "Joined" is
  // then disabled, as there is nothing to open, and the icon takes the code as its id.
  return (
    <Card
      mine={mine}
      button={
        member ? (
          <CardButton
            label="Joined"
            spoken={`Joined, open ${name || 'community'}`}
            testID="invite-embed-joined"
            look={mine ? 'quietMine' : 'quiet'}
            disabled={communityId === undefined}
            onPress={() => communityId !== undefined && invite?.openCommunity(communityId)}
          />
        ) : (
          <CardButton
            label={joining ? 'Joining…' : 'Join'}
            spoken={`Join ${name || 'community'}`}
            testID="invite-embed-join"
            look={mine ? 'joinMine' : 'join'}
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
  /**
   * Drawn below the head across the card's width; the waiting and refused cards have none.
   */
  readonly button?: ReactNode;
  readonly children: ReactNode;
}

const Card = ({ mine, busy = false, button, children }: CardProps) => (
  <View testID="invite-embed" aria-busy={busy} style={[styles.card, mine && styles.cardMine]}>
    <View style={styles.head}>{children}</View>
    {button}
  </View>
);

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

/**
 * Later styles win, so `sentence` makes a plain title smaller and lighter than a community's name,
 * and `faintMine` recolours the small lines on the person's own messages.
 */
const Lines = ({ mine, eyebrow, title, detail, plain = false }: LinesProps) => (
  <View style={styles.lines}>
    <Text style={[styles.eyebrow, mine && styles.faintMine]}>{eyebrow}</Text>
    <Text numberOfLines={2} style={[styles.title, plain && styles.sentence]}>
      {title}
    </Text>
    {detail !== undefined && <Text style={[styles.detail, mine && styles.faintMine]}>{detail}</Text>}
  </View>
);

interface CardButtonProps {
  readonly label: string;
  readonly spoken: string;
  readonly testID: string;
  readonly look: keyof typeof looks;
  readonly disabled?: boolean;
  readonly onPress: () => void;
}

/**
 * Screen readers get `spoken` in place of the short label. A disabled button is dimmed just like a
 * pressed one.
 */
function CardButton({ label, spoken, testID, look, disabled = false, onPress }: CardButtonProps) {
  const { backgroundColor, color } = looks[look];
  return (
    <Pressable
      role="button"
      aria-label={spoken}
      aria-disabled={disabled}
      testID={testID}
      disabled={disabled}
      onPress={onPress}
      style={({ pressed }) => [styles.button, { backgroundColor }, (disabled || pressed) && styles.buttonOff]}
    >
      <Text style={[styles.buttonText, { color }]}>{label}</Text>
    </Pressable>
  );
}

/**
 * The keys are the values `look` accepts, so a new entry here can be used by `CardButton` at once.
 */
const looks = {
  join: { backgroundColor: colors.accent, color: colors.onAccent },
  joinMine: { backgroundColor: colors.text, color: colors.accentDeep },
  quiet: { backgroundColor: colors.bgInput, color: colors.text },
  quietMine: { backgroundColor: 'rgba(255,255,255,0.18)', color: colors.onAccent },
} as const;

/**
 * The cross has a corner of 0.3 × 40 = 12.
 */
const styles = StyleSheet.create({
  card: {
    minWidth: 240,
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
  button: {
    minHeight: 44,
    alignItems: 'center',
    justifyContent: 'center',
    paddingHorizontal: space.lg,
    borderRadius: radius.sm,
  },
  buttonOff: { opacity: 0.6 },
  buttonText: { fontSize: typeScale.bodyLg, fontWeight: '700' },
});
