import { useEffect, useRef, useState } from 'react';
import { isRunLive } from '../../../secretchat/sync/syncState';
import { recoveryNudgeText, secretHistoryText } from '../../../secretchat/texts/history';
import type { SecretAlert, SecretVaultView } from '../../../secretchat/vault/types';
import { useMounted } from '../../../state/hooks/useMounted';
import { SettingsAction } from '../../controls/settings/SettingsAction';
import { SettingsNote } from '../../controls/settings/SettingsNote';
import { SettingsSection } from '../../controls/settings/SettingsSection';
import { verifiedDevices } from '../linking/runText';
import type { RunStarter } from '../linking/useRunOnScreen';
import { refusalText, removalMessage } from '../outcomes';
import { acceptOwnKeys } from '../ownKeys';
import { messageOf, type SecretMessage, type SecretWork, useFate } from '../useSecretAct';
import { LostSheet } from './LostSheet';
import { Outcome } from './Outcome';
import type { SecretPart } from './parts';
import { RecoveryKeySheet } from './RecoveryKeySheet';
import { forgetShownKey, noteShownKey, wasKeyLeft } from './shownKey';

const TEXT = secretHistoryText;
const { recovery, pair, lost, disowned } = TEXT;

const SAVED = { saved: recovery.resultSaved, 'not-saved': recovery.resultNotSaved };
const PENDING: SecretMessage = {
  text: recovery.pending,
  fate: ({ recoveryFate }) => recoveryFate && SAVED[recoveryFate],
};

type OwnView = Extract<SecretVaultView, { readonly kind: 'certified' }>;

interface SecretHistorySectionProps extends SecretPart {
  readonly own: OwnView;
  readonly startRun: RunStarter;
}

/** Settings that keep the secret chats readable after a device is lost, with the alerts that need an answer. */
export function SecretHistorySection({ own, ...part }: SecretHistorySectionProps) {
  const { secret, busy, act } = part;
  const { controller } = secret;
  const [note, setNote] = useState<SecretMessage | null>(() =>
    wasKeyLeft(own.sdId) ? { text: recovery.resultNotSaved } : null,
  );
  useEffect(forgetShownKey, []);
  useFate(secret.state, note, setNote);
  const actHere = (work: SecretWork) =>
    act(async () => {
      setNote(null);
      const told = await work();
      if (told) setNote(messageOf(told));
      return null;
    });
  const answerYes = (aikPub: string) =>
    void actHere(async () => {
      await acceptOwnKeys(controller, aikPub);
      return null;
    });
  return (
    <SettingsSection title={TEXT.section}>
      {own.disowned ? (
        <>
          <SettingsNote>
            {disowned.title}. {disowned.body}
          </SettingsNote>
          <SettingsAction label={disowned.undo} disabled={busy} onPress={() => answerYes(own.aikPub)} />
        </>
      ) : (
        <>
          <SettingsNote>{TEXT.sectionHint}</SettingsNote>
          <Nudge {...part} />
          {secret.state.alerts.map((alert) => (
            <Alert
              key={`${alert.kind} ${alert.key}`}
              alert={alert}
              {...part}
              act={actHere}
              onYes={() => answerYes(alert.key)}
            />
          ))}
          <RecoveryKey {...part} own={own} act={actHere} />
          <PairRow {...part} act={actHere} />
          <LostRow {...part} own={own} act={actHere} />
        </>
      )}
      <Outcome message={note} />
    </SettingsSection>
  );
}

function Nudge({ secret: { state, controller } }: SecretPart) {
  const { nudge } = state;
  if (!nudge) return null;
  const { title, body } = recoveryNudgeText[nudge];
  return (
    <>
      <SettingsNote>
        {title}. {body}
      </SettingsNote>
      <SettingsAction
        tone="plain"
        label={TEXT.nudge.dismiss}
        onPress={() => void controller.alerts.dismissNudge(nudge).catch(() => {})}
      />
    </>
  );
}

interface AlertProps extends SecretPart {
  readonly alert: SecretAlert;
  readonly onYes: () => void;
}

function Alert({ alert: { kind, key }, secret: { controller }, busy, act, onYes }: AlertProps) {
  const { text, yes, no, ok } = TEXT.alert(kind);
  const deny = async () => {
    await controller.alerts.answerKeysChanged(false, key);
    return null;
  };
  return (
    <>
      <SettingsNote>{text}</SettingsNote>
      {yes && <SettingsAction label={yes} disabled={busy} onPress={onYes} />}
      {no && <SettingsAction tone="danger" label={no} disabled={busy} onPress={() => void act(deny)} />}
      {ok && (
        <SettingsAction
          tone="plain"
          label={ok}
          onPress={() => void controller.alerts.acknowledge(kind, key).catch(() => {})}
        />
      )}
    </>
  );
}

interface OwnPart extends SecretPart {
  readonly own: OwnView;
}

function RecoveryKey({ secret: { controller }, own, busy, act }: OwnPart) {
  const [shown, setShown] = useState<{ readonly code: string; readonly qr: string } | null>(null);
  const mounted = useMounted();
  /** The vault holds a new recovery key that is neither saved nor cancelled. */
  const open = useRef(false);
  // A recovery key whose sheet is closed with the page counts as not saved.
  useEffect(
    () => () => {
      if (open.current) controller.recovery.cancel();
    },
    [controller],
  );

  const show = async () => {
    const key = await controller.recovery.show();
    if (key && mounted.current) {
      noteShownKey(own.sdId);
      open.current = true;
      setShown(key);
    } else if (key) controller.recovery.cancel();
    return key ? null : refusalText('unanswered');
  };
  const close = () => {
    open.current = false;
    setShown(null);
  };
  const giveUp = () => {
    close();
    controller.recovery.cancel();
  };
  const save = async () => {
    const outcome = await controller.recovery.save();
    if (outcome === 'not-saved' && !mounted.current) noteShownKey(own.sdId);
    else forgetShownKey();
    return outcome === 'pending' ? PENDING : SAVED[outcome];
  };
  const remove = async () => {
    const outcome = await controller.recovery.remove();
    return outcome === 'ok' ? recovery.resultRemoved : refusalText(outcome);
  };
  return (
    <>
      <SettingsAction
        label={own.recoveryKey ? recovery.replace : recovery.save}
        hint={recovery.hint}
        disabled={busy}
        onPress={() => void act(show)}
      />
      {own.recoveryKey && (
        <SettingsAction
          tone="danger"
          label={recovery.remove}
          disabled={busy}
          onPress={() => void act(remove)}
        />
      )}
      {shown && (
        <RecoveryKeySheet
          {...shown}
          onCancel={() => {
            giveUp();
            forgetShownKey();
          }}
          onLeave={() => {
            giveUp();
            // If the page closes as well, it says so when it is opened again.
            void act(async () => recovery.resultNotSaved);
          }}
          onSaved={() => {
            close();
            void act(save);
          }}
        />
      )}
    </>
  );
}

function PairRow({
  secret: { state, controller },
  busy,
  act,
  startRun,
}: Omit<SecretHistorySectionProps, 'own'>) {
  const { run } = state;
  if (run?.role === 'approver' && run.pair && isRunLive(run)) {
    return (
      <SettingsAction
        label="Cancel"
        hint={pair.waiting}
        disabled={run.phase === 'publishing'}
        onPress={() => controller.cancelRun()}
      />
    );
  }
  const begin = async () => refusalText(await startRun(() => controller.approving.approvePair()));
  return (
    <SettingsAction label={pair.button} hint={pair.hint} disabled={busy} onPress={() => void act(begin)} />
  );
}

function LostRow({ secret: { state, controller }, own, busy, act }: OwnPart) {
  const [picking, setPicking] = useState(false);
  const others = verifiedDevices(state).filter(({ sdId }) => sdId !== own.sdId);
  const report = async (sdIds: readonly string[]) => {
    const outcome = await controller.ownDevices.lostOrStolen(sdIds);
    return removalMessage(outcome, sdIds, lost.result, own.aikPub);
  };
  return (
    <>
      <SettingsAction
        tone="danger"
        label={lost.button}
        hint={lost.hint}
        disabled={busy || others.length === 0}
        onPress={() => setPicking(true)}
      />
      {picking && (
        <LostSheet
          devices={others}
          onClose={() => setPicking(false)}
          onGo={(sdIds) => {
            setPicking(false);
            void act(() => report(sdIds));
          }}
        />
      )}
    </>
  );
}
