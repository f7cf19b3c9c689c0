import type { ReactNode } from 'react';
import type { SecretSyncController } from '../../../secretchat/sync/controller';
import { NO_SECRETS, type SecretSyncState } from '../../../secretchat/sync/syncState';
import type { SecretVaultView } from '../../../secretchat/vault/types';
import { useStore } from '../../../state/hooks/useStore';
import { createStore } from '../../../state/store';
import { AlertHost } from '../../overlays/AlertHost';
import type { SecretIdentity } from '../types';

type Controller = SecretSyncController;
/** A method of the controller or of one of its parts: "restore" or "recovery.show". */
type Step = {
  [Part in keyof Controller & string]: Part | `${Part}.${keyof Controller[Part] & string}`;
}[keyof Controller & string];
type Answers = { readonly [Name in Step]?: unknown };

export const CERTIFIED: Extract<SecretVaultView, { kind: 'certified' }> = {
  kind: 'certified',
  sdId: 'own',
  aikPub: 'aik',
  epoch: 1,
  fingerprint: ['11111', '22222'],
  devices: [
    { sdId: 'own', label: 'This one', platform: 'android' },
    { sdId: 'tab', label: 'Tablet', platform: 'android' },
  ],
  v2: true,
};

export const APPROVABLE: SecretVaultView = {
  kind: 'device',
  sdId: 'own',
  pendingReset: false,
  fingerprint: ['11111'],
};

export const HAS_IDENTITY = { hasIdentity: true, devices: [] };

/** Methods that the screens call by themselves, without a press. */
const UNTOLD: readonly Step[] = ['identity.requestStatus', 'setConfirm'];

/** Fake secret chats: the test sets their state, and they record the calls that the screens make. */
export function createSecretIdentity(initial: Partial<SecretSyncState>, answers: Answers = {}) {
  const store = createStore<SecretSyncState>({ ...NO_SECRETS, enabled: true, v2Switch: true, ...initial });
  const asked: unknown[][] = [];
  const untold: unknown[][] = [];
  const ask =
    (name: Step) =>
    (...args: unknown[]) => {
      (UNTOLD.includes(name) ? untold : asked).push([name, ...args]);
      const answer = answers[name];
      return typeof answer === 'function' ? answer(...args) : Promise.resolve(answer);
    };
  const controller = new Proxy({} as SecretSyncController, {
    get: (_, part: string) =>
      part === 'get' || part === 'subscribe'
        ? store[part]
        : new Proxy(ask(part as Step), { get: (_, name: string) => ask(`${part}.${name}` as Step) }),
  });
  return {
    asked,
    /** The recorded calls that the screens made by themselves. */
    told: (name: Step) => untold.filter(([step]) => step === name),
    store,
    controller,
    set: (changes: Partial<SecretSyncState>) => store.set({ ...store.get(), ...changes }),
  };
}

interface ShownProps {
  readonly of: Pick<ReturnType<typeof createSecretIdentity>, 'store' | 'controller'>;
  readonly children: (secret: SecretIdentity) => ReactNode;
}

/** Draws a screen of the secret chats together with the alerts. */
export const Shown = ({ of: { store, controller }, children }: ShownProps) => (
  <>
    {children({ state: useStore(store), controller })}
    <AlertHost />
  </>
);
