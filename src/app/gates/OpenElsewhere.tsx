import { useEffect, useState } from 'react';
import { deviceSession } from '../../account/session/deviceSession';
import { notifications, restartFor } from '../../platform/notifications';
import { restart } from '../../platform/restart';
import { soleWindow } from '../../platform/soleWindow';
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
  // The system may have chosen this window for a tapped notification.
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
 * Drafts go on to the other window, but for those of secret chats, which are nowhere stored. The forms for signing in
 * and up do not, since a password is in them.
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
  // Once the other window is closed, nothing would arrive anywhere.
  useEffect(() => void soleWindow.allGone().then(restart.now), []);
  return <Elsewhere title="Rozerivu is open in another window" text={text} onUse={restart.now} />;
}

/** This one was opened during a call, by a link, say, which still waits. */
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
