import type { ServiceOwner } from '../../media/service/serviceOwner';
import type { ForegroundService } from '../../platform/foregroundService';
import { log } from '../../platform/log';
import { createOpQueue } from '../../vocabulary/opQueue';
import { escapeNotifText } from '../../vocabulary/people/noticeTexts';
import type { CallState } from './types';

type Device = 'microphone' | 'camera';

/** The devices that a call goes on using while another app is in front. */
export function callServiceTypes({
  phase,
  micGranted,
  cameraOn,
}: Pick<CallState, 'phase' | 'micGranted' | 'cameraOn'>): readonly Device[] {
  if (phase !== 'active') return [];
  return [...(micGranted ? (['microphone'] as const) : []), ...(cameraOn ? (['camera'] as const) : [])];
}

interface CallServiceHosts {
  readonly serviceOwner: ServiceOwner;
  readonly foregroundService: ForegroundService;
  /** The name of whoever or whatever the call is with. */
  readonly title: () => string | null;
}

/** Keeps the microphone and the camera available to a call while another app is in front. */
export class CallService {
  private wanted: readonly Device[] = [];
  private shown = '';
  private claim: number | null = null;
  private readonly runs = createOpQueue((error) => log.warn('[audio] foreground service failed:', error));

  constructor(private readonly hosts: CallServiceHosts) {}

  follow(devices: readonly Device[]): void {
    if (devices.join() === this.wanted.join()) return;
    this.wanted = devices;
    // One after another, so that stopping an old notification never removes a new one.
    void this.runs.run(() => this.renew());
  }

  private async renew(): Promise<void> {
    const { serviceOwner, foregroundService, title } = this.hosts;
    const devices = this.wanted;
    if (devices.join() === this.shown) return;
    this.shown = devices.join();
    if (devices.length === 0) {
      await foregroundService.stop().catch(() => {});
      if (this.claim !== null) serviceOwner.releaseFromCall(this.claim);
      this.claim = null;
      return;
    }
    this.claim ??= await serviceOwner.claimForCall();
    const name = title();
    try {
      await foregroundService.show({
        id: 'rozerivu-call',
        channel: { id: 'call', name: 'Ongoing call' },
        title: 'Rozerivu call',
        body: name ? `In a call with ${escapeNotifText(name)}` : 'In a call',
        devices,
      });
      serviceOwner.setCallServiceUp(this.claim, true);
    } catch (error) {
      serviceOwner.setCallServiceUp(this.claim, false);
      log.warn('[audio] foreground service failed (call continues foreground-only):', error);
    }
  }
}
