// Whether this device is signed in, to which server, and as whom.
import { parseLinkQrPayload, type SecretDeviceLink } from '../../e2e/devices/linkQr';
import type { SignOutReason } from '../../gateway/contracts';
import { log } from '../../platform/log';
import { createStore } from '../../state/store';
import type { SecureTokenStore } from '../../state/stores/secureTokenStore';
import { DEFAULT_SERVER_URL } from '../../vocabulary/config';
import { createOpQueue } from '../../vocabulary/opQueue';
import type { SelfUser } from '../../vocabulary/people/people';
import { accountName, isAccountName, serverUrlOf } from '../../vocabulary/server';
import type {
  AuthApi,
  EmailRequestOutcome,
  LinkError,
  LoginError,
  SignedIn,
  SignupForm,
  SignupResult,
} from './authApi';
import { type ServerChange, scannedServerChange } from './serverLabels';
import type { SignUpNotes } from './signUpNotes';

export type SessionPhase = 'checking' | 'signed-in' | 'signed-out';

export interface SessionState {
  /** "checking" until the stored session has been read. */
  readonly phase: SessionPhase;
  /** Null until the server has described the account. */
  readonly self: SelfUser | null;
  readonly serverUrl: string;
  /** Rises with each sign-in, and with each sign-out that the person asked for. */
  readonly authEpoch: number;
  /** Why the last session has ended, if the person didn't end it. */
  readonly signOutNotice: string | null;
}

/** How somebody has just signed in, for the code that prepares this device for their account. */
export interface Arrival {
  readonly userId: string;
  /** The account was made on this device a short while ago. */
  readonly isNewAccount: boolean;
  /** What the scanned code contains for secret chats. */
  readonly secretLink: SecretDeviceLink | null;
}

interface SessionHost {
  readonly tokenStore: SecureTokenStore;
  readonly auth: AuthApi;
  readonly signUpNotes: SignUpNotes;
}

/** Deletes something that the device keeps of the account. */
export type Forget = () => void | Promise<void>;

/** Data of the account that exists only on this device. */
export interface Keeping {
  readonly forget: Forget;
  /** Drops the data from memory, and leaves the stored copy for the next sign-in of the same person. */
  readonly setAside: Forget;
}

const SIGN_OUT_NOTICE: Readonly<Record<SignOutReason, string>> = {
  expired: 'You were signed out because your session expired. Sign in again.',
  revoked: 'This device was signed out.',
  'auth-failed': 'You were signed out. Sign in again.',
};
const LOST_NOTICE =
  'You were signed out because this device has lost your session. That can happen when its storage is full. Sign in again.';
const UNREADABLE_NOTICE =
  'This device’s storage can’t be read right now. If it is full, free some space, then open Rozerivu again.';
const NOT_ERASED_NOTICE =
  'This device may still be signed in, because its storage can’t be changed right now. If it is full, free some space, then reopen Rozerivu and sign out.';

/** A token is good for one server and must never be shown to another. */
interface HeldToken {
  readonly token: string;
  readonly serverUrl: string;
  /** Whether the token is stored, next to the address of its server. */
  stored: boolean;
}

export class Session {
  private readonly store = createStore<SessionState>({
    phase: 'checking',
    self: null,
    serverUrl: DEFAULT_SERVER_URL,
    authEpoch: 0,
    signOutNotice: null,
  });
  private held: HeldToken | null = null;
  /** The stored token could not be read at the start, and nothing has happened since that ends its session. */
  private mayRecover = false;
  /** Rises whenever responses still on their way no longer count. */
  private life = 0;
  /** Identifies the sign-out in progress. */
  private signingOut: object | null = null;
  private arrival: Arrival | null = null;
  /** The account whose data the device keeps, as far as this run knows. */
  private owner: string | null = null;
  private readonly forgets: Forget[] = [];
  private readonly keepings: Keeping[] = [];
  private loadKeepings = async (): Promise<boolean> => true;
  /** The stored token and address change together, one change after another. */
  private readonly storing = createOpQueue(() =>
    log.warn('[session] the stored session could not be read or changed'),
  );

  constructor(private readonly host: SessionHost) {}

  get state(): SessionState {
    return this.store.get();
  }

  get = (): SessionState => this.store.get();
  subscribe = (listener: () => void): (() => void) => this.store.subscribe(listener);

  /** Registers further data of the account, to be deleted when its session ends. */
  forgetToo = (...forgets: readonly Forget[]): void => void this.forgets.push(...forgets);

  /** Registers data that stays if the session ends by itself, until somebody else signs in. */
  keepForOwner = (...keepings: readonly Keeping[]): void => void this.keepings.push(...keepings);

  /** For code that is loaded late and calls `keepForOwner`: nobody else signs in before `load` has given true. */
  keepingsComeWith = (load: () => Promise<boolean>): void => {
    this.loadKeepings = load;
  };

  /** Returns each sign-in once, and none whose session has ended. */
  takeArrival = (): Arrival | null => {
    const { arrival } = this;
    this.arrival = null;
    return arrival;
  };

  /**
   * Reads the stored session; `isExpected`: somebody was signed in when the app was last open. The returned function drops
   * all responses still on their way.
   */
  start = (isExpected = false): (() => void) => {
    const { life } = this;
    void this.storing.run(async () => {
      const { tokenStore } = this.host;
      const [token, address] = await Promise.allSettled([tokenStore.getToken(), tokenStore.getServerUrl()]);
      if (life !== this.life || this.state.phase !== 'checking') return;
      // Without its address nobody knows whose token it is, so it stays stored but unused.
      const known =
        address.status === 'fulfilled' && (address.value ? serverUrlOf(address.value) : DEFAULT_SERVER_URL);
      const serverUrl = known || DEFAULT_SERVER_URL;
      if (known && token.status === 'fulfilled' && token.value) {
        this.held = { token: token.value, serverUrl, stored: true };
      }
      this.mayRecover = Boolean(known) && token.status === 'rejected';
      if (this.held) this.set({ serverUrl, phase: 'signed-in' });
      else {
        const isRead = token.status === 'fulfilled' && address.status === 'fulfilled';
        const lost = isExpected ? LOST_NOTICE : null;
        this.set({ serverUrl, phase: 'signed-out', signOutNotice: isRead ? lost : UNREADABLE_NOTICE });
      }
    });
    return () => {
      this.life++;
    };
  };

  /** Null on success, and also if the person has done something else meanwhile. */
  login = async (email: string, password: string): Promise<LoginError | null> => {
    const { auth, signUpNotes } = this.host;
    const { serverUrl } = this.state;
    const life = this.life;
    const result = await auth.login(serverUrl, email.trim(), password);
    if (!result.ok) return result.error;
    const isNewAccount = await signUpNotes.take(serverUrl, email);
    if (life !== this.life) {
      this.giveUp(serverUrl, result);
      return null;
    }
    return this.signIn(serverUrl, result, { isNewAccount, secretLink: null });
  };

  /** To be called when the person leaves the form: a response still on its way then signs nobody in. */
  leaveSignIn = (): void => {
    this.life++;
  };

  signup = async (form: SignupForm): Promise<SignupResult> => {
    const { serverUrl } = this.state;
    const email = form.email.trim();
    const result = await this.host.auth.signup(serverUrl, { ...form, email });
    if (result.ok) await this.host.signUpNotes.note(serverUrl, email);
    return result;
  };

  requestVerify = (email: string): Promise<EmailRequestOutcome> =>
    this.host.auth.requestVerify(this.state.serverUrl, email.trim());

  requestReset = (email: string): Promise<EmailRequestOutcome> =>
    this.host.auth.requestReset(this.state.serverUrl, email.trim());

  /** Signs in with a scanned code; `confirm` is asked before the device moves to another server. */
  redeemLink = async (
    qrText: string,
    confirm: (change: ServerChange) => Promise<boolean>,
  ): Promise<LinkError | null> => {
    const payload = parseLinkQrPayload(qrText);
    if (!payload) return 'bad-qr';
    const serverUrl = serverUrlOf(payload.url);
    if (!serverUrl) return 'insecure-server';
    const life = this.life;
    const change = scannedServerChange(this.state.serverUrl, serverUrl);
    if (change && !(await confirm(change))) return 'cancelled';
    if (life !== this.life) return 'cancelled';
    const result = await this.host.auth.redeem(serverUrl, payload.code);
    if (!result.ok) return result.error;
    if (life !== this.life) {
      this.giveUp(serverUrl, result);
      return 'cancelled';
    }
    return this.signIn(serverUrl, result, { isNewAccount: false, secretLink: payload.secret ?? null });
  };

  logout = async (): Promise<void> => {
    const { held } = this;
    const signingOut = {};
    this.signingOut = signingOut;
    this.showSignedOut({ signOutNotice: null, authEpoch: this.state.authEpoch + 1 });
    const forgotten = this.forgetAccount();
    const isErased = await this.storing.run(async () => !(await this.host.tokenStore.getToken()));
    if (!isErased && this.signingOut === signingOut) this.set({ signOutNotice: NOT_ERASED_NOTICE });
    await forgotten;
    // Last, so that the device has forgotten the session whatever the server answers.
    if (held) await this.host.auth.logout(held.serverUrl, held.token);
    if (this.signingOut === signingOut) this.signingOut = null;
  };

  /**
   * `url`: null for the default server. False while signed in, for an address that can't be used, and if the choice
   * couldn't be stored.
   */
  setServerUrl = async (url: string | null): Promise<boolean> => {
    const serverUrl = url === null ? DEFAULT_SERVER_URL : serverUrlOf(url);
    if (!serverUrl || this.state.phase !== 'signed-out') return false;
    // If the server stays the same, a sign-in in progress goes on.
    if (serverUrl !== this.state.serverUrl) {
      this.dropToken();
      this.set({ serverUrl });
    }
    const stored = await this.storing.run(() => this.storeAddress(serverUrl).then(() => true));
    return stored ?? false;
  };

  /** To be called when the server accepts the session of a connection, or ends it. */
  onGatewayAuth = (self: SelfUser | null, reason?: SignOutReason): void => {
    if (self) {
      // A late frame must not undo a sign-out.
      if (!this.held) return;
      this.set({ self, phase: 'signed-in', signOutNotice: null });
      void this.keep(this.held, self);
      return;
    }
    // A sign-out also makes the old connection report the end of the session.
    if (!this.signingOut) void this.endRefused(this.noticeFor(reason), reason !== 'revoked');
  };

  /** The session's token, for its own server only. */
  getSessionToken = async (serverUrl: string): Promise<string | null> => {
    if (!this.held && this.mayRecover) await this.storing.run(() => this.recover());
    return this.held?.serverUrl === serverUrl ? this.held.token : null;
  };

  /** Stores a renewed token; false if that failed, and the old one stays valid. */
  storeRotatedToken = async (token: string, serverUrl: string): Promise<boolean> => {
    const stored = await this.storing.run(async () => {
      const before = this.held;
      if (!before?.stored || before.serverUrl !== serverUrl) return false;
      // If the browser has deleted all that was stored, the new token would lie there without its server's address.
      if (!(await this.host.tokenStore.getToken())) return false;
      await this.host.tokenStore.setToken(token);
      if (this.held === before) {
        this.held = { ...before, token };
        return true;
      }
      // The session ended during the write.
      await this.eraseToken();
      return false;
    });
    return stored ?? false;
  };

  private set(patch: Partial<SessionState>): void {
    this.store.set({ ...this.state, ...patch });
  }

  private dropToken(): void {
    this.life++;
    this.held = null;
    this.arrival = null;
    this.mayRecover = false;
  }

  private async signIn(
    serverUrl: string,
    signedIn: SignedIn,
    arrival: Omit<Arrival, 'userId'>,
  ): Promise<'network' | null> {
    const { token, self } = signedIn;
    this.dropToken();
    const { life } = this;
    const isFree = await this.makeWay(self.id, serverUrl);
    if (life !== this.life || !isFree) {
      this.giveUp(serverUrl, signedIn);
      return life === this.life ? 'network' : null;
    }
    this.signingOut = null;
    const held: HeldToken = { token, serverUrl, stored: false };
    this.held = held;
    this.arrival = { userId: self.id, ...arrival };
    // Stored before any screen shows that somebody is signed in: the app may be closed at any moment.
    await this.keep(held, self);
    if (this.held !== held) {
      this.giveUp(serverUrl, signedIn);
      return null;
    }
    const { authEpoch } = this.state;
    this.set({ serverUrl, self, phase: 'signed-in', authEpoch: authEpoch + 1, signOutNotice: null });
    return null;
  }

  /**
   * Stores whose data the device keeps from now on, and the session. Done again with each connection, since a full disk
   * may refuse it, or make the browser delete it.
   */
  private async keep(held: HeldToken, self: SelfUser): Promise<void> {
    const owner = accountName(self.id, held.serverUrl);
    this.owner = owner;
    await this.storing.run(async () => {
      const { tokenStore } = this.host;
      if (this.held !== held) return;
      if ((await tokenStore.getOwner()) !== owner) await tokenStore.setOwner(owner);
      if (held.stored && (await tokenStore.getToken())) return;
      await this.storeAddress(held.serverUrl);
      await tokenStore.setToken(held.token);
      held.stored = true;
    });
  }

  /**
   * Deletes data kept for another account, or for an unknown one, before the new one could see it. False if the code
   * that does so can't be loaded now.
   */
  private async makeWay(userId: string, serverUrl: string): Promise<boolean> {
    const stored = await this.storing.run(() => this.host.tokenStore.getOwner());
    if (isAccountName(stored ?? this.owner, userId, serverUrl)) return true;
    if (!(await this.loadKeepings())) return false;
    await Promise.all(this.keepings.map(({ forget }) => attempt(forget)));
    return true;
  }

  /** Ends the session of a sign-in that came too late, or it would go on unnoticed. */
  private giveUp(serverUrl: string, { token }: SignedIn): void {
    void this.host.auth.logout(serverUrl, token);
  }

  private showSignedOut(patch: Partial<SessionState>): void {
    this.dropToken();
    this.set({ ...patch, self: null, phase: 'signed-out' });
  }

  /** If the stored token is another one, another window has signed in since, and all stored data is that window's. */
  private async endRefused(signOutNotice: string | null, isKept: boolean): Promise<void> {
    const refused = this.held?.token;
    // Done first, while the screens still hold unsent texts.
    const aside = isKept ? this.keepings.map(({ setAside }) => attempt(setAside)) : [];
    this.showSignedOut({ signOutNotice });
    const overtaken = await this.storing.run(async () => {
      const stored = await this.host.tokenStore.getToken();
      return Boolean(stored) && stored !== refused;
    });
    await Promise.all(aside);
    if (!overtaken) await this.forgetAccount(isKept);
  }

  /** Starts all deletions at once, so that none of them runs into the next account. */
  private async forgetAccount(keepsUnsent = false): Promise<void> {
    const forgetSignUps = () => this.host.signUpNotes.clear();
    const kept = keepsUnsent ? [] : this.keepings.map(({ forget }) => forget);
    if (!keepsUnsent) this.owner = null;
    const erase = async () => {
      await this.eraseToken();
      if (!keepsUnsent) await this.host.tokenStore.setOwner(null);
    };
    await Promise.all([this.storing.run(erase), ...[forgetSignUps, ...this.forgets, ...kept].map(attempt)]);
  }

  private noticeFor(reason: SignOutReason | undefined): string | null {
    const { signOutNotice } = this.state;
    if (!reason || (reason === 'auth-failed' && signOutNotice)) return signOutNotice;
    return SIGN_OUT_NOTICE[reason];
  }

  private async recover(): Promise<void> {
    if (!this.mayRecover) return;
    const token = await this.host.tokenStore.getToken();
    if (!this.mayRecover) return;
    this.mayRecover = false;
    if (token) this.held = { token, serverUrl: this.state.serverUrl, stored: true };
  }

  /** The token is deleted first: it must never be stored next to another server's address. */
  private async storeAddress(serverUrl: string): Promise<void> {
    await this.eraseToken();
    await this.host.tokenStore.setServerUrl(serverUrl);
  }

  /** For a store that can write but not delete: an empty token counts as none. */
  private async eraseToken(): Promise<void> {
    const { tokenStore } = this.host;
    await tokenStore.clearToken().catch(() => tokenStore.setToken(''));
  }
}

/** A store that fails doesn't stop the others. */
async function attempt(work: Forget): Promise<void> {
  try {
    await work();
  } catch {
    log.warn('[session] a store of the account could not be changed');
  }
}
