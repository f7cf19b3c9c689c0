import type { AppState } from '../../platform/appState';
import type { Cancel, Clock } from '../../platform/clock';
import type { ForegroundService } from '../../platform/foregroundService';
import { log } from '../../platform/log';
import { createStore, type Readable } from '../../state/store';
import { subscribeToAll } from '../../state/subscribeToAll';
import type { ServiceOwner } from './serviceOwner';

/** How long the service goes on after the last file, because the next one often follows at once. */
const GRACE_MS = 10_000;

export interface TransferWork {
  readonly sending: boolean;
  /** Whether one of the files being sent is a video. */
  readonly sendingVideo: boolean;
  readonly receiving: boolean;
}

interface TransferServiceParts {
  readonly work: Readable<TransferWork>;
  readonly owner: ServiceOwner;
  readonly appState: AppState;
  readonly service: ForegroundService;
  readonly clock: Clock;
}

export function transferBody({ sending, sendingVideo, receiving }: TransferWork): string {
  if (sending && receiving) return 'Sending and receiving…';
  if (sending) return sendingVideo ? 'Sending video…' : 'Sending…';
  return 'Receiving…';
}

/**
 * Lets transfers go on while another app is in front: by a foreground service of its own, or under that of a call. The
 * service can only start while this app is in front, and ends a while after the last file.
 */
export class TransferService {
  /** Whether the app is kept alive for its transfers. */
  readonly keepAlive: Readable<boolean>;
  private readonly keptAlive = createStore(false);
  private shown: string | null = null;
  private starting: Promise<void> | null = null;
  private halting: Promise<void> | null = null;
  /** The system refused the service; it is requested again when the person returns to the app. */
  private refused = false;
  private wasForeground = false;
  private stopGrace: Cancel | null = null;
  /** Ends `keepAlive` a while after the last transfer under a call's service. */
  private stopLinger: Cancel | null = null;
  private lingered = false;

  constructor(private readonly parts: TransferServiceParts) {
    this.keepAlive = this.keptAlive;
  }

  /** Gives the function that ends the service's watching. */
  readonly start = (): (() => void) => {
    const { work, owner, appState } = this.parts;
    const leave = subscribeToAll(work, owner, { subscribe: appState.onChange })(this.evaluate);
    this.evaluate();
    return leave;
  };

  private get isBusy(): boolean {
    const { sending, receiving } = this.parts.work.get();
    return sending || receiving;
  }

  // Each change made in here may call `evaluate` again before it returns.
  private readonly evaluate = (): void => {
    const { appState, owner, work } = this.parts;
    const isForeground = appState.current() === 'active';
    if (!this.isBusy || (isForeground && !this.wasForeground)) this.refused = false;
    this.wasForeground = isForeground;
    if (this.isBusy) {
      this.stopGrace?.();
      this.stopGrace = null;
      const text = transferBody(work.get());
      if (this.shown === null) {
        const mayStart = isForeground && !this.refused && !this.starting && !this.halting;
        if (mayStart && owner.claimForTransfers(this.halt)) this.begin(text);
      } else if (owner.get().owner === 'transfer' && text !== this.shown) {
        this.shown = text;
        this.show(text).catch(() => {});
      }
    } else if (this.shown !== null && !this.stopGrace && owner.get().owner === 'transfer') {
      this.stopGrace = this.parts.clock.setTimer(GRACE_MS, () => {
        this.stopGrace = null;
        if (!this.isBusy) void this.halt().then(() => owner.releaseFromTransfers());
      });
    }
    this.settleKeepAlive();
  };

  private show(body: string): Promise<void> {
    return this.parts.service.show({
      id: 'rozerivu-transfers',
      channel: { id: 'transfers', name: 'File transfers' },
      title: 'Rozerivu',
      body,
    });
  }

  private begin(text: string): void {
    this.starting = this.show(text).then(
      () => {
        this.shown = text;
      },
      (error: unknown) => {
        this.refused = true;
        log.warn('[transfer] foreground service refused:', error);
        this.parts.owner.releaseFromTransfers();
      },
    );
    void this.starting.then(() => {
      this.starting = null;
      this.evaluate();
    });
  }

  /**
   * Takes the notification down. The ownership isn't released: when a call takes the service over, the call has it
   * already.
   */
  private readonly halt = (): Promise<void> => {
    this.halting ??= this.takeDown().finally(() => {
      this.halting = null;
    });
    return this.halting;
  };

  private async takeDown(): Promise<void> {
    await this.starting;
    this.stopGrace?.();
    this.stopGrace = null;
    if (this.shown === null) return;
    this.shown = null;
    this.settleKeepAlive();
    await this.parts.service
      .stop()
      .catch((error: unknown) => log.warn('[transfer] could not stop the service:', error));
  }

  private settleKeepAlive(): void {
    const { callServiceUp } = this.parts.owner.get();
    const underCall = callServiceUp && this.isBusy;
    if (underCall) {
      this.lingered = false;
      this.stopLinger?.();
      this.stopLinger = null;
    }
    const wanted = this.shown !== null || this.starting !== null || underCall;
    if (wanted || !this.keptAlive.get() || !callServiceUp || this.lingered) {
      this.keptAlive.set(wanted);
      return;
    }
    this.stopLinger ??= this.parts.clock.setTimer(GRACE_MS, () => {
      this.stopLinger = null;
      this.lingered = true;
      this.settleKeepAlive();
    });
  }
}
