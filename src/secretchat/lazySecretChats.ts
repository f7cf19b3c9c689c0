// The secret chats are much code, which a phone loads only once a server offers them. Until it has loaded, the frames
// for them wait here.
import type { Frame } from '../gateway/contracts';
import type { Subsystem } from '../gateway/subsystem';
import type { FrameReaders, Synchroniser } from '../gateway/synchroniser';
import { log } from '../platform/log';
import { Signal } from '../state/signal';
import { identityFrames, identityOffers, threadFrames, threadOffers } from './frames';
import type { SecretChats } from './subsystem';

type Syncs = SecretChats['synchronisers'];
type LazyApi<Name extends keyof Syncs> =
  Syncs[Name]['api'] | { readonly state: null; readonly controller: null };

const NOT_YET = { state: null, controller: null } as const;
/**
 * Frames that are kept even before loading begins, as they describe the account. All others concern what the secret
 * chats requested or showed.
 */
const KEPT = new Set(['auth-ok', 'features-update', 'conversation-list']);

const isOffered = ({ features }: Frame): boolean =>
  (features as { readonly secretChats?: boolean } | undefined)?.secretChats === true;

/** With `fetch` null, this device has no secret chats and does not announce them to the server. */
export function createLazySecretChats(fetch: (() => Promise<SecretChats>) | null) {
  const changed = new Signal();
  let chats: SecretChats | null = null;
  let loading = false;
  let isOver = false;
  let waiting: { readonly name: keyof Syncs; readonly frame: Frame }[] = [];

  async function load(): Promise<void> {
    if (loading || chats || !fetch) return;
    loading = true;
    try {
      const fetched = await fetch();
      if (isOver) return;
      chats = fetched;
      for (const sync of Object.values(chats.synchronisers)) sync.subscribe(() => changed.changed());
      for (const { name, frame } of waiting.splice(0)) chats.synchronisers[name].handle(frame);
      changed.changed();
    } catch {
      log.warn('[secret] the secret chats could not be loaded');
    } finally {
      loading = false;
    }
  }

  function hear(name: keyof Syncs, frame: Frame): void {
    if (chats) {
      chats.synchronisers[name].handle(frame);
      return;
    }
    // A new connection sends all of this again.
    if (frame.type === 'auth-ok') waiting = waiting.filter((one) => one.name !== name);
    if (loading || KEPT.has(frame.type)) waiting.push({ name, frame });
    if (isOffered(frame)) void load();
  }

  function late<Name extends keyof Syncs>(
    name: Name,
    parts: Pick<Synchroniser<object>, 'hello'> & { readonly frames: FrameReaders },
  ): Synchroniser<LazyApi<Name>> {
    const get = (): LazyApi<Name> => chats?.synchronisers[name].api ?? NOT_YET;
    return {
      ...parts,
      get,
      get api() {
        return get();
      },
      subscribe: changed.subscribe,
      handle: (frame) => hear(name, frame),
      reset() {
        waiting = waiting.filter((one) => one.name !== name);
        chats?.synchronisers[name].reset();
      },
      dispose() {
        isOver = true;
        chats?.synchronisers[name].dispose();
      },
    };
  }

  return {
    synchronisers: {
      secretIdentity: late('secretIdentity', {
        frames: identityFrames,
        hello: () => (fetch ? identityOffers : {}),
      }),
      secretDms: late('secretDms', { frames: threadFrames, hello: () => (fetch ? threadOffers : {}) }),
    },
    isAtWork: () => chats?.isAtWork() ?? false,
  } satisfies Subsystem;
}
