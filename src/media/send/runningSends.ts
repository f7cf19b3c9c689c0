import { createStore, type Readable } from '../../state/store';
import { withKey, withoutKey } from '../../vocabulary/maps';
import type { PickPlaceholder } from './picks';

/** What a thread shows of an item that is on its way. */
export interface SendPreviewItem {
  readonly id: string;
  readonly kind: 'image' | 'video' | 'file';
  readonly name: string;
  readonly bytes: number;
  readonly file: Blob;
  /** The size of a picture or video, once it is known. */
  readonly w?: number;
  readonly h?: number;
}

export interface SendPreview {
  readonly items: readonly SendPreviewItem[];
  readonly caption: string;
  readonly replyToId?: string;
  readonly startedAt: number;
}

/** One message with media on its way. */
export interface SendState {
  /** From 0 to 1, in whole hundredths. */
  readonly progress: number;
  /** The person has cancelled the message, but its upload hasn't ended yet. */
  readonly stopping: boolean;
  readonly preview: SendPreview;
}

/** A preparation or an upload for the account that is signed in. */
export interface RunningWork {
  /** Aborts when the person cancels, or signs out. */
  readonly signal: AbortSignal;
  /** To be called once, after a success as after a failure. */
  end(): void;
}

export interface RunningSend extends RunningWork {
  /** False once the account has signed out: then the work must change nothing any more. */
  isCurrent(): boolean;
  /** True once the conversation is gone, so that the message can't return to its composer. */
  isLost(): boolean;
  report(fraction: number): void;
  show(items: readonly SendPreviewItem[]): void;
}

/** All preparations and uploads of the account, so that threads can show them and a sign-out can end them. */
export class RunningSends {
  private readonly store = createStore<ReadonlyMap<string, SendState>>(new Map());
  private readonly preparations = createStore<ReadonlyMap<string, readonly PickPlaceholder[]>>(new Map());
  private readonly working = new Set<AbortController>();
  private readonly controllers = new Map<string, AbortController>();
  private readonly lost = new WeakSet<AbortController>();

  /** Messages being sent, by the key of their conversation's draft. */
  readonly byKey: Readable<ReadonlyMap<string, SendState>> = this.store;
  /** Items that are being prepared for a message, by the key of its draft. */
  readonly preparing: Readable<ReadonlyMap<string, readonly PickPlaceholder[]>> = this.preparations;
  /** Whether anything is being prepared or uploaded, for a message or otherwise. */
  readonly isBusy = (): boolean => this.working.size > 0;

  /** Null while another message with media is being sent under the same key. */
  begin(key: string, preview: SendPreview): RunningSend | null {
    if (this.controllers.has(key)) return null;
    const controller = new AbortController();
    this.controllers.set(key, controller);
    const work = this.track(controller);
    const isCurrent = () => this.controllers.get(key) === controller;
    const change = (step: (state: SendState) => SendState) => {
      const state = this.store.get().get(key);
      if (state && isCurrent()) this.store.set(withKey(this.store.get(), key, step(state)));
    };
    this.store.set(withKey(this.store.get(), key, { progress: 0, stopping: false, preview }));
    return {
      signal: work.signal,
      isCurrent,
      isLost: () => this.lost.has(controller),
      report(fraction) {
        const progress = Math.floor(Math.min(1, Math.max(0, fraction)) * 100) / 100;
        change((state) => (state.progress === progress ? state : { ...state, progress }));
      },
      show: (items) => change((state) => ({ ...state, preview: { ...state.preview, items } })),
      end: () => {
        work.end();
        if (!isCurrent()) return;
        this.controllers.delete(key);
        this.store.set(withoutKey(this.store.get(), key));
      },
    };
  }

  /**
   * Notes which items are being prepared, so that the thread still shows them when it is opened again: a large video
   * takes minutes.
   */
  prepare(key: string, items: readonly PickPlaceholder[]): RunningWork {
    const { signal, end } = this.track();
    this.preparations.set(withKey(this.preparations.get(), key, items));
    return {
      signal,
      end: () => {
        end();
        const isCurrent = this.preparations.get().get(key) === items;
        if (isCurrent) this.preparations.set(withoutKey(this.preparations.get(), key));
      },
    };
  }

  /** For uploads that no thread shows, such as the files of a forwarded message. */
  track(controller = new AbortController()): RunningWork {
    this.working.add(controller);
    return { signal: controller.signal, end: () => void this.working.delete(controller) };
  }

  stop(key: string): void {
    const state = this.store.get().get(key);
    if (!state || state.stopping) return;
    this.store.set(withKey(this.store.get(), key, { ...state, stopping: true }));
    this.controllers.get(key)?.abort();
  }

  /** Cancels the messages to conversations that are gone. Gives whether there were any. */
  lose(isGone: (key: string) => boolean): boolean {
    const lost = [...this.controllers].filter(([key]) => isGone(key));
    for (const [key, controller] of lost) {
      this.lost.add(controller);
      this.stop(key);
    }
    return lost.length > 0;
  }

  /** Ends everything when the account signs out. */
  endAll(): void {
    const running = [...this.working];
    this.controllers.clear();
    this.store.reset();
    this.preparations.reset();
    this.working.clear();
    for (const controller of running) controller.abort();
  }
}

export const hasVideo = (sends: ReadonlyMap<string, SendState>): boolean =>
  [...sends.values()].some(({ preview }) => preview.items.some(({ kind }) => kind === 'video'));
