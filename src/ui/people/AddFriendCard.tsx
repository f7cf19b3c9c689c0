import { useEffect, useState } from 'react';
import { Keyboard, View } from 'react-native';
import { parseLinkQrPayload } from '../../e2e/devices/linkQr';
import { focused, returnFocus } from '../../platform/input/focus';
import { toast } from '../../platform/screen/toast';
import { shareText } from '../../platform/storage/saveAndShare';
import { SEND_ONCE_ONLINE } from '../../vocabulary/chat/pendingRows';
import { handleFromFriendLink } from '../../vocabulary/people/friendLinks';
import { parseHandle, writtenHandle } from '../../vocabulary/people/names';
import { ActionButton } from '../controls/ActionButton';
import type { KeptText } from '../controls/keptText';
import { TextEntry } from '../controls/TextEntry';
import { createStyles } from '../createStyles';
import type { QrScannerCopy } from '../device/QrScanner';
import { SheetCard } from '../overlays/SheetCard';
import { Text } from '../Text';
import { colors, space, typeScale } from '../theme';
import type { LandedRequest } from './addFriendFeedback';
import { FriendQr } from './FriendQr';
import { friendErrorText, landedRequestText, shareHandleText, withoutShareText } from './friendTexts';
import { ScannerWindow } from './ScannerWindow';

const SCANNER_COPY: QrScannerCopy = {
  title: 'Scan a friend’s code',
  hint: 'On their profile card, or their Add a friend card',
  why: 'Rozerivu uses the camera only to scan the friend code on someone else’s screen.',
  back: 'Back',
};

const OWN_CODE = 'That’s your own code.';

export interface AddFriendCardProps {
  /** The person's own handle. */
  readonly selfHandle: string | null;
  readonly showOwnHandle?: boolean;
  /** The handle of the friend link that opened the app. */
  readonly initialDraft?: string;
  /** Keeps the typed text after the card has closed. */
  readonly kept?: KeptText;
  readonly autoFocus?: boolean;
  /** Whether a request can be sent now. It isn't queued: one that waited could be lost with the app, without a word. */
  readonly online: boolean;
  /** The server's refusal code. */
  readonly error: string | null;
  /** The last request, once it has reached somebody. */
  readonly landed: LandedRequest | null;
  readonly onSubmit: (handle: string) => void;
  readonly onClearError: () => void;
  readonly onClose: () => void;
}

function isOwnHandle(text: string, selfHandle: string | null): boolean {
  const own = selfHandle === null ? undefined : parseHandle(selfHandle);
  const other = parseHandle(text);
  return (
    own !== undefined &&
    other !== undefined &&
    own.discriminator === other.discriminator &&
    own.name.toLowerCase() === other.name.toLowerCase()
  );
}

interface Entry {
  readonly text: string;
  /** The text came from a code or a link, and hasn't been edited since. */
  readonly fromCode: boolean;
  /** An error that the card itself has found; `error` holds those of the server. */
  readonly problem: string | null;
}

const NO_ENTRY: Entry = { text: '', fromCode: false, problem: null };

function entryFromLink(handle: string | undefined, selfHandle: string | null): Entry {
  if (handle === undefined) return NO_ENTRY;
  const own = isOwnHandle(handle, selfHandle);
  return { text: handle, fromCode: !own, problem: own ? OWN_CODE : null };
}

/** The entry after a scan: a code that isn't a friend's leaves the typed text as it is. */
function entryAfterScan(code: string, before: Entry, selfHandle: string | null): Entry {
  const handle = handleFromFriendLink(code);
  if (handle === undefined) {
    const problem = parseLinkQrPayload(code)
      ? 'That’s a sign-in code. A friend code is on their profile card.'
      : 'That isn’t a Rozerivu friend code.';
    return { ...before, problem };
  }
  if (isOwnHandle(handle, selfHandle)) return { ...before, problem: OWN_CODE };
  return { text: handle, fromCode: true, problem: null };
}

/** For adding a friend by handle, typed or scanned. Nothing is sent before the person asks for it. */
export function AddFriendCard(props: AddFriendCardProps) {
  const {
    selfHandle,
    showOwnHandle = true,
    initialDraft,
    autoFocus = true,
    kept,
    online,
    error,
    landed,
  } = props;
  const { onSubmit, onClearError, onClose } = props;
  const [entry, setEntry] = useState(() => ({
    ...entryFromLink(initialDraft, selfHandle),
    ...(kept && { text: kept.get() }),
  }));
  const [scanning, setScanning] = useState(false);
  const [before] = useState(focused);
  useEffect(() => () => returnFocus(before), [before]);
  const handle = entry.text.trim();

  const clearError = () => {
    if (error) onClearError();
  };
  const enter = (next: Entry) => {
    setEntry(next);
    kept?.set(next.text);
  };
  const edit = (text: string) => {
    enter({ text: withoutShareText(text), fromCode: false, problem: null });
    clearError();
  };
  const submit = () => {
    if (!handle || !online) return;
    const refuse = (problem: string) => enter({ ...entry, problem });
    const written = writtenHandle(handle);
    if (written === undefined) return refuse('Include the #number too — handles look like Name#1234.');
    if (isOwnHandle(written, selfHandle)) return refuse('That’s your own handle.');
    enter(NO_ENTRY);
    Keyboard.dismiss();
    onSubmit(written);
  };
  const scanned = (code: string) => {
    setScanning(false);
    const next = entryAfterScan(code, entry, selfHandle);
    enter(next);
    if (next.problem === null) clearError();
  };

  return (
    <SheetCard title="Add a friend" close={{ spoken: 'Close add friend', onPress: onClose }}>
      {showOwnHandle && selfHandle !== null && <OwnHandle handle={selfHandle} />}
      <View style={styles.entry}>
        <TextEntry
          value={entry.text}
          onChangeText={edit}
          onSubmitEditing={submit}
          // Keeps the focus in the field, to correct a mistake at once.
          blurOnSubmit={false}
          placeholder="Name#1234"
          aria-label="Add a friend by their handle"
          autoFocus={autoFocus}
          autoCapitalize="none"
          autoComplete="off"
          autoCorrect={false}
          spellCheck={false}
          enterKeyHint="send"
          style={styles.input}
        />
        <ActionButton
          tone="plain"
          small
          icon="scan"
          label="Scan"
          spoken="Scan a friend code"
          onPress={() => setScanning(true)}
        />
        <ActionButton
          small
          icon="personAdd"
          label="Add"
          spoken="Send friend request"
          disabled={!handle || !online}
          onPress={submit}
        />
      </View>
      <MessageLine
        error={entry.problem ?? friendErrorText(error)}
        entry={entry}
        online={online}
        landed={landed}
      />
      {scanning && (
        <ScannerWindow copy={SCANNER_COPY} onScanned={scanned} onClose={() => setScanning(false)} />
      )}
    </SheetCard>
  );
}

function OwnHandle({ handle }: { readonly handle: string }) {
  const [codeShown, setCodeShown] = useState(false);
  const share = () =>
    shareText(shareHandleText(handle)).then(
      (how) => how === 'copied' && toast('Copied'),
      // The share sheet was closed. The handle can still be selected and copied.
      () => {},
    );
  return (
    <>
      <View style={styles.own}>
        <View>
          <Text style={styles.label}>Your handle</Text>
          <Text selectable style={styles.handle}>
            {handle}
          </Text>
        </View>
        <View style={styles.pills}>
          <ActionButton
            tone="plain"
            small
            icon="share"
            label="Share"
            spoken="Share your handle"
            onPress={share}
          />
          <ActionButton
            tone="plain"
            small
            icon="qr"
            label={codeShown ? 'Hide code' : 'My code'}
            spoken="My friend code"
            expanded={codeShown}
            onPress={() => setCodeShown(!codeShown)}
          />
        </View>
        <Text style={styles.hint}>Tap Share to send it to a friend.</Text>
      </View>
      {codeShown && <FriendQr handle={handle} who="you" />}
    </>
  );
}

interface MessageLineProps {
  readonly error: string | null;
  readonly entry: Entry;
  readonly online: boolean;
  readonly landed: LandedRequest | null;
}

function messageOf({
  error,
  entry,
  online,
  landed,
}: MessageLineProps): { text: string; color: string } | null {
  if (error) return { text: error, color: colors.dangerText };
  if (!online && entry.text.trim() !== '') return { text: SEND_ONCE_ONLINE, color: colors.textDim };
  if (entry.fromCode && entry.text !== '') {
    return { text: 'From a friend code. Tap Add to send the request.', color: colors.textDim };
  }
  return landed && { text: landedRequestText(landed.name, landed.isFriend), color: colors.successText };
}

function MessageLine(props: MessageLineProps) {
  const message = messageOf(props);
  return (
    // Rendered even while empty: screen readers announce changes only in a live region that was there before.
    <View aria-live={props.error ? 'assertive' : 'polite'} style={!message && styles.noMessage}>
      {message && <Text style={[styles.message, { color: message.color }]}>{message.text}</Text>}
    </View>
  );
}

const styles = createStyles({
  own: { gap: space.sm },
  label: { color: colors.textDim, fontSize: typeScale.meta },
  handle: { color: colors.text, fontSize: 18, lineHeight: 26, fontWeight: '600', textAlign: 'left' },
  pills: { flexDirection: 'row', flexWrap: 'wrap', gap: space.sm },
  hint: { color: colors.textFaint, fontSize: typeScale.meta },
  entry: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: space.sm },
  input: { flex: 1, minWidth: 120 },
  // Cancels the card's gap before the empty line.
  noMessage: { marginTop: -space.md },
  message: { fontSize: typeScale.body, lineHeight: 18 },
});
