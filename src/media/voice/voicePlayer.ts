// No screen on the phone uses this yet: plays voice notes one after another.

import type { VoiceEngine } from '../../platform/sound/voiceEngine';
import type { PlainStore } from '../../platform/storage/plainStore';
import { createStore, patch, type Readable } from '../../state/store';
import type { ChatMessage } from '../../vocabulary/chat/messages';
import type { ConversationRef } from '../../vocabulary/chat/places';
import { knownPlaybackRate, nextPlaybackRate, unplayedVoices } from '../../vocabulary/files/voiceNotes';
import { PlayedNotes } from './playedNotes';

const RATE_KEY = 'rozerivu.voiceRate';
/** How many notes in a row are skipped because no screen shows them; then the search for the next one ends. */
const MOST_PASSED = 64;
const MOST_COUNTED = 99;

export interface VoicePlayerState {
  readonly mediaId: string | null;
  readonly conversationRef: ConversationRef | null;
  readonly label: string;
  readonly status: 'idle' | 'loading' | 'playing' | 'paused' | 'error';
  readonly positionSec: number;
  readonly durationSec: number;
  readonly rate: number;
  /** How many notes play by themselves after this one. */
  readonly upNext: number;
}

/** A voice note that a screen shows. */
interface VoiceNote {
  readonly mediaId: string;
  readonly conversationRef: ConversationRef;
  readonly label: string;
  readonly durationMs: number;
  /** Null when the recording can't be had now. */
  load(): Promise<Blob | null>;
}

type History = () => readonly Pick<ChatMessage, 'fromUserId' | 'attachments'>[];

const IDLE: Omit<VoicePlayerState, 'rate'> = {
  mediaId: null,
  conversationRef: null,
  label: '',
  status: 'idle',
  positionSec: 0,
  durationSec: 0,
  upNext: 0,
};

/** Plays voice notes, one at a time in the whole app, and then the next ones that weren't heard yet. */
export class VoiceNotePlayer implements Readable<VoicePlayerState> {
  readonly played: PlayedNotes;
  private readonly store;
  private readonly notes = new Map<string, VoiceNote>();
  private readonly histories = new Map<ConversationRef, History>();
  /** Replaced at each start and stop, so that a late result for one note doesn't change the next. */
  private run = {};
  readonly get: () => VoicePlayerState;
  readonly subscribe: (listener: () => void) => () => void;

  constructor(
    private readonly engine: VoiceEngine,
    private readonly plainStore: PlainStore,
    private readonly selfId: () => string | null,
  ) {
    this.played = new PlayedNotes(plainStore);
    this.store = createStore<VoicePlayerState>({
      ...IDLE,
      rate: knownPlaybackRate(Number(plainStore.get(RATE_KEY))),
    });
    this.get = this.store.get;
    this.subscribe = this.store.subscribe;
    engine.setListener({
      time: (positionSec, reported) => {
        const { status, durationSec } = this.get();
        if (status !== 'playing' && status !== 'paused') return;
        const isKnown = Number.isFinite(reported) && reported > 0;
        patch(this.store, { positionSec, durationSec: isKnown ? reported : durationSec });
      },
      ended: () => this.goOn(),
      error: () => patch(this.store, { status: 'error' }),
    });
  }

  /** Gives the function that removes the note. */
  register(note: VoiceNote): () => void {
    this.notes.set(note.mediaId, note);
    this.countNext();
    return () => {
      if (this.notes.get(note.mediaId) !== note) return;
      this.notes.delete(note.mediaId);
      this.countNext();
    };
  }

  /** The messages of a conversation in their order, among which the next note is looked for. */
  registerHistory(conversationRef: ConversationRef, history: History): () => void {
    this.histories.set(conversationRef, history);
    this.countNext();
    return () => {
      if (this.histories.get(conversationRef) === history) this.histories.delete(conversationRef);
    };
  }

  toggle(mediaId: string): void {
    const { mediaId: current, status } = this.get();
    if (mediaId === current && status === 'playing') this.pause();
    else if (mediaId === current && status === 'paused') void this.resume();
    else void this.start(mediaId, 0);
  }

  seekFraction(mediaId: string, fraction: number): void {
    const share = Number.isFinite(fraction) ? Math.min(1, Math.max(0, fraction)) : 0;
    const { mediaId: current, status, durationSec } = this.get();
    if (mediaId === current && (status === 'playing' || status === 'paused')) {
      this.engine.seek(share * durationSec);
      patch(this.store, { positionSec: share * durationSec });
    } else void this.start(mediaId, (share * (this.notes.get(mediaId)?.durationMs ?? 0)) / 1000);
  }

  pause(): void {
    if (this.get().status !== 'playing') return;
    this.engine.pause();
    patch(this.store, { status: 'paused' });
  }

  async resume(): Promise<void> {
    if (this.get().status === 'paused') await this.hear(this.engine.resume());
  }

  cycleRate(): void {
    const rate = nextPlaybackRate(this.get().rate);
    this.plainStore.set(RATE_KEY, `${rate}`);
    this.engine.setRate(rate);
    patch(this.store, { rate });
  }

  stop(): void {
    this.run = {};
    this.engine.stop();
    this.store.set({ ...IDLE, rate: this.get().rate });
  }

  /** Stops the note, which was deleted, if it is playing. */
  forget(mediaId: string): void {
    if (this.get().mediaId === mediaId) this.stop();
  }

  private async start(mediaId: string, positionSec: number): Promise<void> {
    const note = this.notes.get(mediaId);
    if (!note) return;
    const run = {};
    this.run = run;
    this.engine.stop();
    this.played.mark(mediaId);
    const { conversationRef, label, durationMs } = note;
    patch(this.store, {
      mediaId,
      conversationRef,
      label,
      status: 'loading',
      positionSec,
      durationSec: durationMs / 1000,
    });
    this.countNext();
    const source = await note.load().catch(() => null);
    if (this.run !== run) return;
    if (source) await this.hear(this.engine.play(source, positionSec, this.get().rate));
    else patch(this.store, { status: 'error' });
  }

  private async hear(beginning: Promise<void>): Promise<void> {
    const { run } = this;
    const status = await beginning.then(
      () => 'playing' as const,
      () => 'error' as const,
    );
    if (this.run === run) patch(this.store, { status });
  }

  /** Ids of the notes that would play after this one. */
  private *upcoming(): Generator<string> {
    const { mediaId, conversationRef } = this.get();
    const history = conversationRef && this.histories.get(conversationRef);
    if (!mediaId || !history) return;
    const rule = { selfId: this.selfId(), isPlayed: (id: string) => this.played.has(id) };
    let passed = 0;
    for (const id of unplayedVoices(history(), mediaId, rule)) {
      if (this.notes.has(id)) {
        passed = 0;
        yield id;
      } else if (++passed === MOST_PASSED) return;
    }
  }

  private countNext(): void {
    const next = new Set<string>();
    for (const id of this.upcoming()) if (next.add(id).size === MOST_COUNTED) break;
    patch(this.store, { upNext: next.size });
  }

  private goOn(): void {
    const [next] = this.upcoming();
    if (next) void this.start(next, 0);
    else this.stop();
  }
}
