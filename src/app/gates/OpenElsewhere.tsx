import { useEffect, useState } from 'react';
import { deviceSession } from '../../account/session/deviceSession';
import { notifications, restartFor } from '../../platform/notifications/notifications';
import { restart } from '../../platform/startup/restart';
import { soleWindow } from '../../platform/startup/soleWindow';
import { ActionButton } from '../../ui/controls/ActionButton';
import { CentredScreen } from '../../ui/controls/CentredScreen';
import { createStyles } from '../../ui/createStyles';
import { Text } from '../../ui/Text';
import { colors, typeScale } from '../../ui/theme';
import { handOver, thisPhone } from '../thisPhone';

interface ElsewhereProps {
  readonly title: string;
  readonly text: string;
  readonly onUse: () => void;
}

function Elsewhere({ title, text, onUse }: ElsewhereProps) {
  // After a tap on a notification, the system may bring up this window: the app then starts here.
  useEffect(() => notifications.onForegroundEvent(restartFor), []);
  return (
    <CentredScreen>
      <Text role="heading" style={styles.title}>
        {title}
      </Text>
      <Text style={styles.text}>{text}</Text>
      <ActionButton label="Use it here" onPress={onUse} />
    </CentredScreen>
  );
}

const ONE_WINDOW = 'It can be used in one window at a time.';

/**
 * Drafts pass to the other window, except those of secret chats, which are never stored. Sign-in and sign-up forms
 * don't, since they hold a password.
 */
function withWhatWasWritten(): string {
  if (deviceSession.get().phase === 'signed-out') {
    return `${ONE_WINDOW} A form that you began to fill in here starts again.`;
  }
  const losesSecret = thisPhone.get().code?.drafts.holdsSecretWords();
  const exception = losesSecret ? ', except what you were writing in a secret chat' : '';
  return `${ONE_WINDOW} Nothing you wrote is lost${exception}.`;
}

/** Another window has taken this one's place. */
export function OpenElsewhere() {
  const [text] = useState(withWhatWasWritten);
  useEffect(() => void handOver(), []);
  // Once the other window is closed, messages would arrive nowhere.
  useEffect(() => void soleWindow.allGone().then(restart.now), []);
  return <Elsewhere title="Rozerivu is open in another window" text={text} onUse={restart.now} />;
}

/** Shown in a window that was opened during a call, for example by a link, which then still waits. */
export const InCallElsewhere = () => (
  <Elsewhere
    title="You're in a call in another window"
    text="The call goes on there. If you use Rozerivu here, you leave it, and can join it again."
    onUse={soleWindow.insist}
  />
);

const styles = createStyles({
  title: { color: colors.text, fontSize: 20, fontWeight: '700', textAlign: 'center' },
  text: {
    maxWidth: 320,
    color: colors.textDim,
    fontSize: typeScale.bodyLg,
    lineHeight: 20,
    textAlign: 'center',
  },
});
