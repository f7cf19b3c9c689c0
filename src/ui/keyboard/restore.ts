// Gives the focus back to the field that had the keyboard when the app left the foreground.
import type { Log } from '../../platform/log';
import type { InputHandle, KeyboardHost } from './host';
import { counts, type ReconcileAction } from './reconcile';

type Holder<T> = { readonly current: T };

export type RestoreField = {
  /** Empty while the input is not mounted. */
  readonly ref: Holder<InputHandle | null>;
  /** Names what the field edits, so that a screen built anew is known again. */
  readonly key: Holder<string>;
  /** Raised while the screen's own panels cover the field. */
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

/** What a restore asks of the rest of the app. */
export type RestoreSurroundings = {
  readonly host: KeyboardHost;
  readonly log: Pick<Log, 'info'>;
  isActive(): boolean;
  isLocked(): boolean;
  topBackLayer(): number | undefined;
  /** The highest back layer above which the composer is covered. */
  readonly composerLayer: number;
};

const shouldRememberField = (focused: boolean, libraryHeight: number): boolean =>
  focused && libraryHeight < 0 && counts(libraryHeight);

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
  /** The focused input of a screen that went away out of sight; the system may go on reporting it. */
  private departed: InputHandle | null = null;

  constructor(private readonly around: RestoreSurroundings) {}

  hasPending = (): boolean => this.pendingKey !== null;

  /** Call the answer before the input is taken down. */
  register(field: RestoreField): () => void {
    this.fields.add(field);
    return () => {
      this.fields.delete(field);
      const { host, log, isActive, isLocked } = this.around;
      const input = field.ref.current;
      if (!input || host.focusedInput() !== input || (isActive() && !isLocked())) return;
      this.departed = input;
      if (!shouldRememberField(true, host.height())) return;
      this.pendingKey = field.key.current;
      log.info(`[kbrestore] unmount: remember (keyboard ${dp(host.height())})`);
    };
  }

  /** When the app goes to the background. */
  capture(libraryHeight: number): void {
    const { host, log } = this.around;
    const input = host.focusedInput();
    const field = input && this.find((candidate) => candidate.ref.current === input);
    if (!field) return;
    const remember = shouldRememberField(true, libraryHeight);
    log.info(`[kbrestore] background: ${remember ? 'remember' : 'forget'} (keyboard ${dp(libraryHeight)})`);
    if (remember) this.pendingKey = field.key.current;
    else host.blur(input);
  }

  apply(action: ReconcileAction | 'early'): void {
    const key = this.pendingKey;
    if (key === null) return;
    const { host, log, isActive, isLocked, topBackLayer, composerLayer } = this.around;
    const field = this.find((candidate) => candidate.key.current === key && candidate.ref.current !== null);
    // The screen may still come: the resume's own samples decide.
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
