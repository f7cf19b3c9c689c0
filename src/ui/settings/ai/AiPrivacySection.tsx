import { useEffect, useState } from 'react';
import { decisionOn } from '../../../gateway/ai/lateAnswers';
import type { AiPermission } from '../../../gateway/ai/records';
import { aiPermissionVersion, aiPrivacyEntries } from '../../../gateway/ai/views';
import { useGatewayValue } from '../../../phone/useGatewayValue';
import { useOverdue } from '../../../state/hooks/useOverdue';
import { useStore } from '../../../state/hooks/useStore';
import {
  AI_ALLOW_ALL_HINT,
  AI_ALLOW_ALL_LABEL,
  AI_ALLOW_ALL_ON_NOTE,
  AI_CARD_PRESENCE_LABEL,
  AI_DECLINED_ALLOW_HINT,
  AI_PRESENCE_HINT,
  AI_PRESENCE_LABEL,
  AI_QUIET_HINT,
  AI_QUIET_LABEL,
  aiDeclinedAllowLabelFor,
  aiDeclinedCancelLabelFor,
  aiDeclinedText,
  aiPresenceLabelFor,
  aiQuietLabelFor,
} from '../../../vocabulary/aiTexts';
import { SEND_ONCE_ONLINE } from '../../../vocabulary/chat/pendingRows';
import { ACCOUNT_PATIENCE_MS, AccountToggle, NOT_THERE_YET } from '../../controls/settings/AccountToggle';
import { SettingsAction } from '../../controls/settings/SettingsAction';
import { SettingsItemRow } from '../../controls/settings/SettingsItemRow';
import { SettingsNote } from '../../controls/settings/SettingsNote';
import { SettingsSection } from '../../controls/settings/SettingsSection';
import { SettingsToggle } from '../../controls/settings/SettingsToggle';
import type { SettingsEntry } from '../settingsPage';
import { useSettings } from '../useSettings';
import { hasAi } from './aiAccessPage';

export const AI_MESSAGES: SettingsEntry = {
  label: 'AI messages',
  words: 'bot assistant reach allow',
  isOffered: hasAi,
};

/** Which friends' AI tools may write to the person. */
export function AiPrivacySection() {
  const { gateway, session } = useSettings().phone;
  const permissions = useGatewayValue(gateway, (g) => g.ai.aiPermissions);
  const friends = useGatewayValue(gateway, (g) => g.people.friends);
  const allowsAll = useStore(session, ({ self }) => self?.aiAllowAll === true);
  const chosenForAll = useGatewayValue(gateway, (g) => g.pendingChanges('set-ai-allow-all').at(-1)?.on);
  const hasAllowAll = useGatewayValue(gateway, (g) => g.features.aiReach === true);
  const isOnline = useGatewayValue(gateway, (g) => g.authed);
  const hasQuiet = useGatewayValue(gateway, (g) => g.features.aiSettings === true);
  useEffect(() => gateway.ai.requestAiPermissions(), [gateway]);

  const names = new Map(friends.map(({ userId, displayName }) => [userId, displayName]));
  const entries = aiPrivacyEntries(permissions)?.filter(({ fromUserId }) => names.has(fromUserId));
  return (
    <SettingsSection title={AI_MESSAGES.label}>
      {hasAllowAll && (
        <AccountToggle
          label={AI_ALLOW_ALL_LABEL}
          hint={AI_ALLOW_ALL_HINT}
          value={allowsAll}
          chosen={chosenForAll}
          canTurnOn={isOnline}
          onChange={gateway.people.setAiAllowAll}
        />
      )}
      {hasAllowAll && allowsAll && <SettingsNote>{AI_ALLOW_ALL_ON_NOTE}</SettingsNote>}
      {!entries && <SettingsNote>Loading…</SettingsNote>}
      {entries?.length === 0 && !(hasAllowAll && allowsAll) && (
        <SettingsNote>
          Friends can let an AI tool send you messages for them, with a small AI tag. You haven’t allowed
          anyone’s yet.
        </SettingsNote>
      )}
      {entries?.map((entry) => (
        <FriendAi
          key={entry.fromUserId}
          entry={entry}
          name={names.get(entry.fromUserId)!}
          isOnline={isOnline}
          hasQuiet={hasQuiet}
          hasPresence={hasAllowAll}
        />
      ))}
    </SettingsSection>
  );
}

interface FriendAiProps {
  readonly entry: AiPermission;
  readonly name: string;
  readonly isOnline: boolean;
  readonly hasQuiet: boolean;
  readonly hasPresence: boolean;
}

function FriendAi({ entry, name, isOnline, hasQuiet, hasPresence }: FriendAiProps) {
  const { gateway } = useSettings().phone;
  const { ai } = gateway;
  const { fromUserId, state, quiet, seePresence } = entry;
  const chosen = useGatewayValue(gateway, (g) => decisionOn(g.pendingChanges, fromUserId)?.allow);
  const ofFriend = (change: { readonly fromUserId: string }) => change.fromUserId === fromUserId;
  const chosenQuiet = useGatewayValue(
    gateway,
    (g) => g.pendingChanges('ai-permission-quiet').find(ofFriend)?.quiet,
  );
  const chosenPresence = useGatewayValue(
    gateway,
    (g) => g.pendingChanges('ai-permission-presence').find(ofFriend)?.on,
  );
  /** Sends along the state that the screen showed: the server refuses a decision on an outdated one. */
  const decide = (allow: boolean, choice?: boolean) =>
    ai.setAiPermission(fromUserId, allow, state, aiPermissionVersion(entry), choice);
  if (state === 'declined') {
    return (
      <DeclinedAiRow
        name={name}
        isOnline={isOnline}
        isAsked={chosen === true}
        onAllow={(choice) => decide(true, choice)}
      />
    );
  }
  const isAllowed = state === 'allowed';
  return (
    <>
      <AccountToggle
        label={`AI messages from ${name}`}
        hint={(isOn) => (isOn ? 'Allowed' : 'Off')}
        value={isAllowed}
        chosen={chosen}
        canTurnOn={isOnline}
        onChange={(allow) => decide(allow)}
      />
      {isAllowed && hasQuiet && (
        <AccountToggle
          nested
          label={AI_QUIET_LABEL}
          accessibilityLabel={aiQuietLabelFor(name)}
          hint={AI_QUIET_HINT}
          value={quiet}
          chosen={chosenQuiet}
          onChange={(on) => ai.setAiQuiet(fromUserId, on)}
        />
      )}
      {isAllowed && hasPresence && (
        <AccountToggle
          nested
          label={AI_PRESENCE_LABEL}
          accessibilityLabel={aiPresenceLabelFor(name)}
          hint={AI_PRESENCE_HINT}
          value={seePresence !== false}
          chosen={chosenPresence}
          canTurnOn={isOnline}
          onChange={(on) => ai.setAiPresence(fromUserId, on)}
        />
      )}
    </>
  );
}

interface DeclinedAiRowProps extends Pick<FriendAiProps, 'name' | 'isOnline'> {
  /** The person has allowed this friend's AI, but the server hasn't confirmed it yet. */
  readonly isAsked: boolean;
  readonly onAllow: (seePresence: boolean) => void;
}

/** A friend whose AI was declined. The person can still allow it here. */
function DeclinedAiRow({ name, isOnline, isAsked, onAllow }: DeclinedAiRowProps) {
  const [isOpen, setIsOpen] = useState(false);
  const [seePresence, setSeePresence] = useState(true);
  const late = useOverdue(isAsked, ACCOUNT_PATIENCE_MS);
  return (
    <>
      <SettingsItemRow
        title={name}
        sub={aiDeclinedText(name)}
        action={{
          label: isOpen ? 'Cancel' : 'Allow',
          accessibilityLabel: isOpen ? aiDeclinedCancelLabelFor(name) : aiDeclinedAllowLabelFor(name),
          busy: isAsked,
          expanded: isOpen,
          onPress() {
            setSeePresence(true);
            setIsOpen(!isOpen);
          },
        }}
      />
      {isOpen && (
        <>
          <SettingsNote>{AI_DECLINED_ALLOW_HINT}</SettingsNote>
          <SettingsToggle
            nested
            label={AI_CARD_PRESENCE_LABEL}
            accessibilityLabel={aiPresenceLabelFor(name)}
            hint={AI_PRESENCE_HINT}
            value={seePresence}
            onChange={setSeePresence}
          />
          <SettingsAction
            label={aiDeclinedAllowLabelFor(name)}
            hint={isOnline ? (late ? NOT_THERE_YET : '') : SEND_ONCE_ONLINE}
            busy={isAsked && !late}
            disabled={!isOnline}
            onPress={() => onAllow(seePresence)}
          />
        </>
      )}
    </>
  );
}
