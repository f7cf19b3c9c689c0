import { useState } from 'react';
import { secretPaneText } from '../../../secretchat/texts/pane';
import { SettingsAction } from '../../controls/settings/SettingsAction';
import { SettingsNote } from '../../controls/settings/SettingsNote';
import { SettingsSection } from '../../controls/settings/SettingsSection';
import { changesKeys, losesByReset, startsFreshAtOnce } from '../outcomes';
import { startFresh } from '../ownKeys';
import { PendingResetText } from '../PendingResetText';
import type { SecretMessage } from '../useSecretAct';
import type { SecretPart } from './parts';

const { reset: TEXT, result } = secretPaneText;

interface StartFreshProps extends SecretPart {
  readonly tell: (message: SecretMessage | null) => void;
}

/** Gives the account a new identity, for whoever has lost the old one or no longer trusts it. */
export function StartFresh({ secret, busy, act, tell }: StartFreshProps) {
  const { state, controller } = secret;
  const { vault, status } = state;
  const [stopping, setStopping] = useState(false);
  const pending = status?.pendingReset;
  const certified = vault?.kind === 'certified';
  const displaced = vault?.kind === 'device' && vault.displaced === true;

  const stop = async (resetId: string, landsAt: number) => {
    tell(null);
    setStopping(true);
    const stopped = await controller.veto(resetId, landsAt).catch(() => false);
    setStopping(false);
    tell({ text: stopped ? result.vetoed : result.vetoFailed });
  };

  const isStopping = stopping || (pending !== undefined && controller.vetoes.isRunning(pending.resetId));
  return (
    <SettingsSection title={TEXT.title}>
      {pending && (
        <SettingsNote>
          <PendingResetText {...pending} />
          {losesByReset(state) && ` ${TEXT.stopAnyway}`}
        </SettingsNote>
      )}
      {/* The person's own request can be cancelled, too: they may have found their recovery key since. */}
      {pending && certified && (
        <SettingsAction
          tone="danger"
          label={isStopping ? TEXT.cancelling : TEXT.cancelIt}
          disabled={isStopping}
          onPress={() => void stop(pending.resetId, pending.landsAt)}
        />
      )}
      <SettingsNote>
        {displaced ? TEXT.displacedHint : TEXT.hint(true, startsFreshAtOnce(state), changesKeys(state))}
      </SettingsNote>
      <SettingsAction
        tone="danger"
        label={TEXT.startAsk}
        disabled={busy || pending !== undefined || displaced}
        onPress={() => void act(() => startFresh(secret))}
      />
    </SettingsSection>
  );
}
