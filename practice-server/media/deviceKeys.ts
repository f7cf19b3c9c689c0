import { MEDIA_WRAPS_MAX_PER_OBJECT, parseDevicePub } from '../../src/e2e/mediaKeys/mediaWrap';
import type { MediaDeviceKey } from '../../src/e2e/mediaKeys/sendKeys';
import type { Concern } from '../concern';
import { text } from '../fields';
import type { Hub } from '../hub';
import { newId } from '../ids';
import { askForWraps } from './keyRequests';

/** The device keys of these people. When there are more than a media key may be wrapped for, those used last. */
export function devicesOf(userIds: Iterable<string>, hub: Hub): MediaDeviceKey[] {
  const ids = new Set(userIds);
  return [...hub.world.sessions.values()]
    .filter((s) => ids.has(s.accountId))
    .sort((a, b) => b.lastUsed - a.lastUsed)
    .flatMap(({ deviceKey }) => (deviceKey ? [{ keyId: deviceKey.keyId, pub: deviceKey.pub }] : []))
    .slice(0, MEDIA_WRAPS_MAX_PER_OBJECT);
}

export const deviceKeys: Concern = {
  frames: {
    'device-key-register'(from, frame, hub) {
      const { session, account } = from;
      const pub = text(frame, 'pub');
      const refuse = (refused: string) => from.send({ type: 'device-key-registered', refused });
      // One unusable key would make every other device fail when it wraps a media key for all of them.
      if (!parseDevicePub(pub)) return refuse('bad-key');
      const known = [...hub.world.sessions.values()].find((s) => s.deviceKey?.pub === pub);
      if (known ? known !== session : session.deviceKey) return refuse('conflict');
      const isNew = !session.deviceKey;
      session.deviceKey ??= { keyId: newId(), pub, at: hub.world.now() };
      from.send({ type: 'device-key-registered', keyId: session.deviceKey.keyId });
      if (!isNew) return;
      const { label, platform } = session;
      for (const other of hub.clientsOf(account.id)) {
        if (other.session !== session) other.send({ type: 'device-key-added', label, platform });
      }
    },
  },
  features: { deviceKeys: true },
  welcome: askForWraps,
};
