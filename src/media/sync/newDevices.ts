// Tells the person which new devices can open the account's pictures: at once, or after a reconnect if they signed in
// meanwhile.
import type { MediaKeyNotice } from '../../e2e/mediaKeys/keyNotices';
import type { Send } from '../../gateway/line/sentFrames';
import { given } from '../../vocabulary/given';
import type { mediaSends } from '../sends';
import type { MediaFrames } from './mediaFrames';

interface NewDevicesOptions {
  readonly send: Send<typeof mediaSends>;
  readonly onNotice: (notice: MediaKeyNotice) => void;
}

export function createNewDevices({ send, onNotice }: NewDevicesOptions) {
  /** Ids of the other devices that could open pictures when the server last listed them. */
  let known: ReadonlySet<string> | null = null;
  let isBack = false;
  const ask = () => void send({ type: 'sessions-req' });
  const tell = ({ label, platform }: MediaFrames['device-key-added']) =>
    onNotice({ kind: 'added', ...given({ label, platform }) });

  return {
    onAuthOk({ features }: MediaFrames['auth-ok']) {
      isBack = known !== null;
      if (features.deviceKeys) ask();
    },
    onAdded(device: MediaFrames['device-key-added']) {
      tell(device);
      // The list brings the device's id, so that it isn't reported again after a reconnect.
      ask();
    },
    onList({ sessions }: MediaFrames['sessions']) {
      const able = sessions.filter(({ mediaKeysAt, current }) => mediaKeysAt !== undefined && !current);
      if (isBack) for (const device of able) if (!known?.has(device.id)) tell(device);
      isBack = false;
      known = new Set(able.map(({ id }) => id));
    },
    reset() {
      known = null;
      isBack = false;
    },
  };
}
