import { useEffect } from 'react';
import { systemClock } from '../../../platform/clock';
import {
  certifiedView,
  isRunLive,
  type SecretNotice,
  type SecretSyncState,
} from '../../../secretchat/sync/syncState';
import { secretHostErrorText, secretNoticeText } from '../../../secretchat/texts/dialogs';
import { secretPaneText } from '../../../secretchat/texts/pane';
import { secretThreadText } from '../../../secretchat/texts/thread';
import { SettingsAction } from '../../controls/settings/SettingsAction';
import { SettingsNote } from '../../controls/settings/SettingsNote';
import { SettingsSection } from '../../controls/settings/SettingsSection';
import { RunCard } from '../linking/RunCard';
import { joiningRun } from '../linking/runText';
import { useRunOnScreen } from '../linking/useRunOnScreen';
import type { SecretIdentity } from '../types';
import { useFate, useSecretAct } from '../useSecretAct';
import { ApproveDevice } from './ApproveDevice';
import { Outcome } from './Outcome';
import { SecretDevices } from './SecretDevices';
import { SecretHistorySection } from './SecretHistorySection';
import { StartFresh } from './StartFresh';
import { ThisPhone } from './ThisPhone';

const TEXT = secretPaneText;
const ABOUT = secretThreadText.limits.title;
const SHOWN_NOTICES = 6;
const STATUS_MS = 15_000;

interface SecretChatsSectionProps {
  readonly secret: SecretIdentity;
  /** Opens the sheet about the limits of secret chats. */
  readonly onAbout: () => void;
}

/** The settings page of the secret chats: who may read them, and how to keep them. */
export function SecretChatsSection({ secret, onAbout }: SecretChatsSectionProps) {
  const { state, controller } = secret;
  const { enabled, vault, status, run, vaultError, v2Switch } = state;
  const certified = certifiedView(vault);
  const joining = joiningRun(state);
  const { busy: acting, message, setMessage, act } = useSecretAct();
  useFate(state, message, setMessage);
  const startRun = useRunOnScreen(controller);
  const kind = vault?.kind;
  const epoch = certified?.epoch;
  const phase = run?.phase;
  // biome-ignore lint/correctness/useExhaustiveDependencies(kind): another standing of this phone asks anew
  // biome-ignore lint/correctness/useExhaustiveDependencies(epoch): as does another list of devices
  // biome-ignore lint/correctness/useExhaustiveDependencies(phase): a device that was let in connects a moment later
  useEffect(() => {
    if (!enabled) return;
    controller.identity.requestStatus();
    // The server doesn't tell when another device comes online or goes offline.
    return systemClock.setTicker(STATUS_MS, () => controller.identity.requestStatus());
  }, [enabled, kind, epoch, phase, controller]);
  if (!enabled) return null;

  const part = { secret, act, busy: acting || isRunLive(run) };
  const hasIdentity = status?.hasIdentity ?? certified !== null;
  const vaultErrorText = vaultError !== null && secretHostErrorText(vaultError);
  return (
    <>
      <SettingsSection>
        <SettingsNote>{TEXT.intro}</SettingsNote>
        <SettingsAction chevron label={ABOUT} onPress={onAbout} />
        <ThisPhone {...part} startRun={startRun} />
        {vaultErrorText && <SettingsNote tone="error">{vaultErrorText}</SettingsNote>}
        <Outcome message={message} />
        {joining && <RunCard run={joining} onCancel={() => controller.cancelRun()} />}
      </SettingsSection>
      {certified && (
        <>
          <SecretDevices {...part} />
          <ApproveDevice {...part} />
          {v2Switch && certified.v2 && <SecretHistorySection {...part} own={certified} startRun={startRun} />}
        </>
      )}
      {hasIdentity && <StartFresh {...part} tell={setMessage} />}
      <Recent state={state} />
    </>
  );
}

function Recent({ state: { notices, vault } }: { readonly state: SecretSyncState }) {
  if (notices.length === 0) return null;
  const isThisDevice = (sdId?: string) => vault !== null && vault.kind !== 'none' && vault.sdId === sdId;
  const fromServer = new Set(
    notices.map(({ notice }) => 'sdId' in notice && `${notice.kind} ${notice.sdId}`),
  );
  const knowsReset = notices.some(({ notice }) => 'event' in notice && notice.event.kind === 'reset');
  // Devices and resets are reported twice, by the roster and by the server. Only one of the two is shown.
  const isToldTwice = ({ notice }: SecretNotice) =>
    'event' in notice
      ? 'device' in notice.event && fromServer.has(`device-${notice.event.kind} ${notice.event.device.sdId}`)
      : notice.kind === 'reset-landed' && knowsReset;
  const textOf = ({ notice, mine }: SecretNotice) => {
    if ('event' in notice) return TEXT.selfEvent(notice.event);
    return mine ? TEXT.recent.ownReset : secretNoticeText(notice, isThisDevice);
  };
  const recent = notices.filter((told) => !isToldTwice(told)).slice(0, SHOWN_NOTICES);
  return (
    <SettingsSection title={TEXT.recent.title}>
      {recent.map((told) => {
        const text = textOf(told);
        return text && <SettingsNote key={`${told.at} ${text}`}>{text}</SettingsNote>;
      })}
    </SettingsSection>
  );
}
