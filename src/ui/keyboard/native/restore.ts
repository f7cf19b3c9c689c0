// When the app returns to the foreground, focuses the field whose keyboard was open when it left.
import type { Log } from '../../../platform/log';
import type { InputHandle, KeyboardHost } from '../host';
import { counts, type ReconcileAction } from './reconcile';

type Holder<T> = { readonly current: T };

export type RestoreField = {
  /** Null while the input isn't mounted. */
  readonly ref: Holder<InputHandle | null>;
  /** Names what the field edits: a screen mounted anew is recognised by it. */
  readonly key: Holder<string>;
  /** True while panels of the same screen cover the field. */
  readonly blocked: Holder<boolean>;
};

type RestoreCheck = {
  readonly active: boolean;
  readonly locked: boolean;
  readonly mounted: boolean;
  readonly blocked: boolean;
  readonly topBackLayer?: number;
  readonly otherFieldFocused: boolean;
  readonly resumeAction: ReconcileAction | 'early';
};

/** What restoring the focus needs from the rest of the app. */
type RestoreSurroundings = {
  readonly host: KeyboardHost;
  readonly log: Pick<Log, 'info'>;
  isActive(): boolean;
  isLocked(): boolean;
  topBackLayer(): number | undefined;
  /** An open back layer above this one covers the composer. */
  readonly composerLayer: number;
};

const isKeyboardOpen = (libraryHeight: number): boolean => libraryHeight < 0 && counts(libraryHeight);

export const canRestoreEarly = (libraryHeight: number, locked: boolean): boolean =>
  !locked && !counts(libraryHeight);

const shouldRestoreField = (check: RestoreCheck, composerLayer: number): boolean =>
  check.active &&
  !check.locked &&
  check.mounted &&
  !check.blocked &&
  (check.topBackLayer ?? 0) <= composerLayer &&
  !check.otherFieldFocused &&
  check.resumeAction !== 'dismiss' &&
  check.resumeAction !== 'wait';

const dp = (libraryHeight: number) => `${Math.round(Math.abs(libraryHeight))}dp`;

export class KeyboardRestore {
  private readonly fields = new Set<RestoreField>();
  private pendingKey: string | null = null;
  /** The focused input of a screen that was unmounted in the background. The system may still report it as focused. */
  private departed: InputHandle | null = null;

  constructor(private readonly around: RestoreSurroundings) {}

  hasPending = (): boolean => this.pendingKey !== null;

  /** Returns the function to call before the input is unmounted. */
  register(field: RestoreField): () => void {
    this.fields.add(field);
    return () => {
      this.fields.delete(field);
      const { host, log, isActive, isLocked } = this.around;
      const input = field.ref.current;
      if (!input || host.focusedInput() !== input || (isActive() && !isLocked())) return;
      this.departed = input;
      if (!isKeyboardOpen(host.height())) return;
      this.pendingKey = field.key.current;
      log.info(`[kbrestore] unmount: remember (keyboard ${dp(host.height())})`);
    };
  }

  /** Has to be called when the app goes to the background. */
  capture(libraryHeight: number): void {
    const { host, log } = this.around;
    const input = host.focusedInput();
    const field = input && this.find((candidate) => candidate.ref.current === input);
    if (!field) return;
    const remember = isKeyboardOpen(libraryHeight);
    log.info(`[kbrestore] background: ${remember ? 'remember' : 'forget'} (keyboard ${dp(libraryHeight)})`);
    if (remember) this.pendingKey = field.key.current;
    else host.blur(input);
  }

  apply(action: ReconcileAction | 'early'): void {
    const key = this.pendingKey;
    if (key === null) return;
    const { host, log, isActive, isLocked, topBackLayer, composerLayer } = this.around;
    const field = this.find((candidate) => candidate.key.current === key && candidate.ref.current !== null);
    // The field's screen may still be mounted; the samples after the resume decide.
    if (!field && action === 'early') return;
    const input = field?.ref.current ?? null;
    const focused = host.focusedInput();
    const check: RestoreCheck = {
      active: isActive(),
      locked: isLocked(),
      mounted: input !== null,
      blocked: field?.blocked.current ?? false,
      topBackLayer: topBackLayer(),
      otherFieldFocused: focused !== null && focused !== input && focused !== this.departed,
      resumeAction: action,
    };
    this.pendingKey = null;
    this.departed = null;
    const when = action === 'early' ? 'early' : `after ${action}`;
    if (input && shouldRestoreField(check, composerLayer)) {
      log.info(`[kbrestore] focus (${when})`);
      host.focus(input);
      return;
    }
    const { active, locked, mounted, blocked, otherFieldFocused } = check;
    log.info(
      `[kbrestore] skip (${when}: active=${active} locked=${locked} mounted=${mounted} blocked=${blocked} ` +
        `layer=${check.topBackLayer ?? '-'} other=${otherFieldFocused})`,
    );
  }

  private find(wanted: (field: RestoreField) => boolean): RestoreField | undefined {
    return [...this.fields].find(wanted);
  }
}
