import { useRef, useState } from 'react';
import type { LoginError } from '../../account/session/authApi';
import { EMAIL_REQUEST_TEXT, LINK_ERROR_TEXT, LOGIN_ERROR_TEXT } from '../../account/session/authTexts';
import type { ServerChange } from '../../account/session/serverLabels';
import type { AuthSession } from '../../account/session/useAuthSession';
import { isConnectionAllowed } from '../../platform/network/allowedConnections';
import { parseUrl } from '../../platform/network/url';
import { announce } from '../../platform/screen/announce';
import { showAlert } from '../../ui/overlays/alert';
import { DEFAULT_SERVER_URL } from '../../vocabulary/config';
import { serverUrlOf, validateServerUrl } from '../../vocabulary/server';
import type { SignUpDraft } from './SignUpScreen';

interface LoginForm {
  readonly mode: 'login' | 'signup' | 'reset';
  readonly email: string;
  readonly password: string;
  /** The other fields of the sign-up form when it was left. */
  readonly signUp: Omit<SignUpDraft, 'email'>;
  readonly signingIn: boolean;
  readonly error: string | null;
  /** Rises with each error, so that a repeated one is announced again. */
  readonly errorSeq: number;
  readonly failure: LoginError | null;
  readonly notice: string | null;
  readonly resending: boolean;
  readonly advanced: boolean;
  readonly serverField: string;
  readonly serverNote: string | null;
  readonly scanning: boolean;
  readonly redeeming: boolean;
}

const BLOCKED_ADDRESS =
  'From here, the browser lets the app reach that server only over wss://. Or open the app at the server’s own address.';

/** Asks before a scanned code moves the sign-in to another server; closing the question means no. */
function confirmScannedServer({ fromHost, toHost, fromDefault }: ServerChange): Promise<boolean> {
  const title = fromDefault ? 'Sign in to a different server?' : 'Change servers?';
  const where = fromDefault
    ? `This code points at ${toHost}, not the usual Rozerivu server.`
    : `This code moves you from ${fromHost} to ${toHost}.`;
  const what =
    'Your email and password go there too — now, and every time you sign in, until you change it back.';
  return new Promise((answer) =>
    showAlert(title, `${where} ${what}`, [
      { text: 'Cancel', style: 'cancel', onPress: () => answer(false) },
      { text: 'Continue', onPress: () => answer(true) },
    ]),
  );
}

type Session = Pick<AuthSession, 'serverUrl' | 'login' | 'requestVerify' | 'redeemLink' | 'setServerUrl'>;

export function useLoginForm({ serverUrl, login, requestVerify, redeemLink, setServerUrl }: Session) {
  const [form, setForm] = useState<LoginForm>(() => ({
    mode: 'login',
    email: '',
    password: '',
    signUp: { displayName: '', inviteCode: '' },
    signingIn: false,
    error: null,
    errorSeq: 0,
    failure: null,
    notice: null,
    resending: false,
    advanced: false,
    serverField: serverUrl,
    serverNote: null,
    scanning: false,
    redeeming: false,
  }));
  const change = (patch: Partial<LoginForm>) => setForm((now) => ({ ...now, ...patch }));
  const showError = (error: string, patch: Partial<LoginForm> = {}) =>
    setForm((now) => ({ ...now, ...patch, error, errorSeq: now.errorSeq + 1 }));
  const scan = useRef(0);

  /** Switches to the server whose address is on the screen; returns what is wrong with that address, or null. */
  function takeServer(): string | null {
    const problem = validateServerUrl(form.serverField);
    if (problem) return problem;
    const address = serverUrlOf(form.serverField)!;
    // Only a new address is checked: a stored one may have been accepted while the app was served from another host.
    if (!isConnectionAllowed(parseUrl(address)!)) return BLOCKED_ADDRESS;
    const isDefault = address === DEFAULT_SERVER_URL;
    void setServerUrl(isDefault ? null : address);
    change({
      serverField: address,
      serverNote: isDefault ? 'Using the default server.' : `Server set to ${address}`,
    });
    return null;
  }

  /** Everything typed here is meant for the server on the screen, even if its address wasn't saved. */
  function isAtShownServer(): boolean {
    const problem = form.serverField.trim() === serverUrl ? null : takeServer();
    if (problem) showError(problem, { advanced: true });
    return !problem;
  }

  return {
    form,
    change,

    async signIn() {
      if (form.signingIn) return;
      change({ notice: null, failure: null });
      if (!form.email.trim() || !form.password) {
        showError(LOGIN_ERROR_TEXT.invalid);
        return;
      }
      if (!isAtShownServer()) return;
      change({ signingIn: true, error: null });
      const failure = await login(form.email, form.password);
      if (failure) showError(LOGIN_ERROR_TEXT[failure], { signingIn: false, failure });
      else change({ signingIn: false });
    },

    async resend() {
      if (form.resending || !form.email.trim() || !isAtShownServer()) return;
      change({ resending: true });
      const outcome = await requestVerify(form.email);
      const text = EMAIL_REQUEST_TEXT.verify[outcome];
      if (outcome === 'ok') change({ resending: false, error: null, failure: null, notice: text });
      else showError(text, { resending: false });
    },

    startScan: () => change({ error: null, scanning: true }),

    cancelScan() {
      scan.current++;
      change({ scanning: false, redeeming: false });
    },

    async redeem(code: string) {
      if (form.redeeming) return;
      change({ redeeming: true });
      const mine = scan.current;
      const failure = await redeemLink(code, confirmScannedServer);
      // Closes only the scanner that read the code: the person may have opened another one since.
      const closed = mine === scan.current ? { scanning: false, redeeming: false } : {};
      if (failure && failure !== 'cancelled') showError(LINK_ERROR_TEXT[failure], closed);
      else change(closed);
    },

    async followDefaultServer() {
      const stored = await setServerUrl(null);
      change({
        serverField: DEFAULT_SERVER_URL,
        serverNote: stored ? null : 'Switched for now, but this phone could not save it — check again later.',
      });
      announce(
        stored
          ? 'Using the default Rozerivu server.'
          : 'Using the default Rozerivu server for now, but it could not be saved.',
      );
    },

    saveServer() {
      const problem = takeServer();
      if (problem) change({ serverNote: problem });
    },

    /** Opens the sign-up or reset screen, which use the server on the screen. */
    goTo(mode: LoginForm['mode']) {
      if (isAtShownServer()) change({ mode });
    },

    /** Returns from the sign-up or reset screen with what was typed there. */
    returnWith: (email: string, signUp = form.signUp) =>
      change({
        mode: 'login',
        email: email.trim(),
        password: '',
        signUp,
        error: null,
        failure: null,
        notice: null,
      }),
  };
}
