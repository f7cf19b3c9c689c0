import { type ReactNode, useEffect, useState } from 'react';
import { View } from 'react-native';
import { useLockoutClock } from '../../state/hooks/lockoutClock';
import { useLatest } from '../../state/hooks/useLatest';
import { useOverdue } from '../../state/hooks/useOverdue';
import type { InvitePreview } from '../../vocabulary/community/communities';
import { inviteRejectSentence, PEEK_TIMEOUT_MS } from '../../vocabulary/community/invites';
import { memberCountLabel } from '../../vocabulary/people/names';
import { ActionButton } from '../controls/ActionButton';
import { createStyles } from '../createStyles';
import { Text } from '../Text';
import { colors, space, typeScale } from '../theme';
import { CommunityIcon } from './CommunityIcon';

interface InviteLookupProps {
  readonly code: string;
  /** The server's answer; absent until it arrives. */
  readonly info: InvitePreview | undefined;
  /** Returns to the field for the code; absent if the code came from a link. */
  readonly onBack?: () => void;
  readonly onPeek: (code: string) => void;
  readonly onJoin: (code: string) => void;
  readonly onOpenCommunity: (communityId: string) => void;
  readonly onClose: () => void;
}

/** Looks an invite up on the server, and shows the community or why the invite is refused. */
export function InviteLookup({
  code,
  info,
  onBack,
  onPeek,
  onJoin,
  onOpenCommunity,
  onClose,
}: InviteLookupProps) {
  const [tries, setTries] = useState(0);
  const peek = useLatest(onPeek);
  useEffect(() => peek.current(code), [code, peek]);

  const back = onBack && <ActionButton tone="quiet" label="Back" onPress={onBack} />;
  if (!info) {
    const retry = () => {
      setTries(tries + 1);
      onPeek(code);
    };
    return <Waiting key={tries} back={back} onRetry={retry} />;
  }
  const closeAfter = (act: () => void) => () => {
    act();
    onClose();
  };
  const { valid, reason, communityId } = info;
  const member = !valid && reason === 'already-member';
  return (
    <>
      {valid || member ? (
        <Preview info={info} member={member} />
      ) : (
        <Refusal info={info} onExpire={() => onPeek(code)} />
      )}
      <Buttons>
        {back}
        {valid ? (
          <ActionButton label="Join" spoken="Join community" onPress={closeAfter(() => onJoin(code))} />
        ) : member && communityId ? (
          <ActionButton
            label="Open"
            spoken="Open community"
            onPress={closeAfter(() => onOpenCommunity(communityId))}
          />
        ) : (
          <ActionButton label="Close" onPress={onClose} />
        )}
      </Buttons>
    </>
  );
}

/** Mounted anew for each request, so that each has the full timeout. */
function Waiting({ back, onRetry }: { readonly back: ReactNode; readonly onRetry: () => void }) {
  const late = useOverdue(true, PEEK_TIMEOUT_MS);
  return (
    <>
      <Text role="status" style={lookupText.note}>
        {late
          ? "Still waiting for the server. It'll appear on its own once you're back online — or retry now."
          : 'Looking up invite…'}
      </Text>
      <Buttons>
        {back}
        {late && (
          <ActionButton
            tone="quiet"
            label="Try again"
            spoken="Try the invite lookup again"
            onPress={onRetry}
          />
        )}
        <ActionButton label="Join" spoken="Join community" disabled />
      </Buttons>
    </>
  );
}

function Preview({ info, member }: { readonly info: InvitePreview; readonly member: boolean }) {
  const { code, communityId, name, iconAccent, iconUrl, memberCount } = info;
  return (
    <View role="status" style={styles.preview}>
      <CommunityIcon
        name={name || '?'}
        accent={iconAccent}
        iconUrl={iconUrl}
        id={communityId ?? code}
        size={64}
      />
      <Text style={styles.lead}>{member ? "You're already a member of" : "You've been invited to join"}</Text>
      <Text numberOfLines={2} style={styles.name}>
        {name || '?'}
      </Text>
      {typeof memberCount === 'number' && <Text style={styles.lead}>{memberCountLabel(memberCount)}</Text>}
    </View>
  );
}

interface RefusalProps {
  readonly info: InvitePreview;
  /** Called when a lockout ends: the server now answers differently. */
  readonly onExpire: () => void;
}

function Refusal({ info: { reason, lockedUntil }, onExpire }: RefusalProps) {
  const now = useLockoutClock(reason === 'locked-out' ? lockedUntil : undefined, onExpire);
  return (
    <Text role="status" style={[lookupText.note, styles.refusal]}>
      {inviteRejectSentence(reason, lockedUntil, now)}
    </Text>
  );
}

const Buttons = ({ children }: { readonly children: ReactNode }) => (
  <View style={styles.buttons}>{children}</View>
);

export const lookupText = createStyles({
  note: { color: colors.textDim, fontSize: typeScale.bodyLg, lineHeight: 20 },
});

const styles = createStyles({
  preview: { alignItems: 'center', gap: 6, paddingVertical: space.md },
  lead: { color: colors.textDim, fontSize: typeScale.bodyLg },
  name: { color: colors.text, fontSize: 20, fontWeight: '700', textAlign: 'center' },
  refusal: { color: colors.dangerText },
  buttons: {
    flexDirection: 'row',
    flexWrap: 'wrap',
    justifyContent: 'flex-end',
    gap: space.sm,
    paddingTop: space.xs,
  },
});
