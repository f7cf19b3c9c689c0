import type { AppState } from '../../platform/appState';
import {
  type MediaStreams,
  type MediaTrack,
  type MediaTracks,
  stopTracks,
} from '../../platform/capture/mediaStreams';
import type { Device } from '../../platform/device';
import type { DeviceEvents } from '../../platform/deviceEvents';
import { log } from '../../platform/log';
import type { PermissionAnswer, Permissions } from '../../platform/permissions';

/** Emitted when the person has allowed Bluetooth, so that the call finds a headset. */
export const BLUETOOTH_GRANTED_EVENT = 'rozerivu:bluetooth-granted';

/** The first Android API level at which apps have to ask for Bluetooth. */
const BLUETOOTH_ASKS_FROM = 31;

export interface MicrophoneHosts {
  readonly mediaStreams: Pick<MediaStreams, 'openMicrophone'>;
  readonly permissions: Pick<Permissions, 'check' | 'request'>;
  readonly device: Pick<Device, 'androidApiLevel'>;
  readonly deviceEvents: Pick<DeviceEvents, 'emit'>;
  readonly appState: Pick<AppState, 'current'>;
}

interface MicrophoneUser {
  /** Whether the person wants to be heard. */
  isOn(): boolean;
  onGranted(granted: boolean): void;
  /** Null when the microphone is gone. */
  onTrack(track: MediaTrack | null): void;
  /** Called when there is no microphone, or none that may be used; `isBlocked`: the system no longer asks. */
  onMissing(isBlocked: boolean): void;
}

const asksForBluetooth = ({ appState, device }: MicrophoneHosts) =>
  appState.current() === 'active' && device.androidApiLevel() >= BLUETOOTH_ASKS_FROM;

/** Returns true when the person has just allowed it. */
async function askForBluetooth({ permissions }: MicrophoneHosts): Promise<boolean> {
  try {
    if (await permissions.check('BLUETOOTH_CONNECT')) return false;
    return (await permissions.request('BLUETOOTH_CONNECT')) === 'granted';
  } catch (error) {
    log.warn('[call] Bluetooth could not be asked for:', error);
    return false;
  }
}

/** The microphone during one stay in a room. It stays open while muted, so that unmuting works at once. */
export class CallMicrophone {
  private stream: MediaTracks | null = null;
  private isOpening = false;
  private isClosed = false;

  constructor(
    private readonly hosts: MicrophoneHosts,
    private readonly user: MicrophoneUser,
  ) {}

  get isLive(): boolean {
    return this.track?.readyState === 'live';
  }

  private get track(): MediaTrack | undefined {
    return this.stream?.getAudioTracks()[0];
  }

  async open(): Promise<void> {
    if (this.isOpening) return;
    this.isOpening = true;
    await this.ask();
    this.isOpening = false;
  }

  /** Mutes or unmutes the microphone; a missing one may be there by now, so it is tried again. */
  update(): void {
    if (this.track) this.track.enabled = this.user.isOn();
    else if (this.user.isOn()) void this.open();
  }

  close(): void {
    this.isClosed = true;
    stopTracks(this.stream);
    this.stream = null;
  }

  private async ask(): Promise<void> {
    const { hosts, user } = this;
    let opened: MediaTracks | null = null;
    let answer: PermissionAnswer | null = null;
    try {
      answer = await hosts.permissions.request('RECORD_AUDIO');
      if (this.isClosed) return;
      user.onGranted(answer === 'granted');
      const isNew = asksForBluetooth(hosts) && (await askForBluetooth(hosts));
      if (this.isClosed) return;
      if (isNew) hosts.deviceEvents.emit(BLUETOOTH_GRANTED_EVENT);
      opened = await hosts.mediaStreams.openMicrophone();
    } catch (error) {
      if (this.isClosed) return;
      log.warn('[call] mic unavailable — joining listen-only:', error);
      user.onMissing(answer === 'never_ask_again');
      return;
    }
    if (this.isClosed) stopTracks(opened);
    else this.take(opened);
  }

  private take(stream: MediaTracks): void {
    this.stream = stream;
    this.update();
    // For example, the headset was unplugged. Another microphone takes its place.
    this.track?.addEventListener('ended', () => {
      if (this.stream !== stream) return;
      this.stream = null;
      this.user.onTrack(null);
      void this.open();
    });
    this.user.onTrack(this.track ?? null);
  }
}
