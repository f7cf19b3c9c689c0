import { View } from 'react-native';
import { forwardImagesNote } from '../../../vocabulary/chat/forwarding';
import { plural } from '../../../vocabulary/plural';
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import { Icon } from '../../Icon';
import { KeyboardSheetOverlay } from '../../keyboard/KeyboardSheetOverlay';
import { SheetCard } from '../../overlays/SheetCard';
import { Text, WrittenText } from '../../Text';
import { colors, radius, space, typeScale } from '../../theme';
import { snippetOf } from '../row/snippet';
import { ForwardDestinations } from './ForwardDestinations';
import { FORWARD_LABEL, type ForwardDestination, type ForwardSubject } from './forwarding';
import type { ForwardSendState } from './usePhoneForwardSend';

interface ForwardSheetProps {
  readonly subject: ForwardSubject;
  readonly destinations: readonly ForwardDestination[];
  /** The server lets forwarded messages keep their attachments. */
  readonly carriesMedia: boolean;
  readonly sending?: ForwardSendState;
  readonly onConfirm: (destination: ForwardDestination) => void;
  readonly onRetry: () => void;
  readonly onSendWithout: () => void;
  readonly onClose: () => void;
}

const IDLE: ForwardSendState = { kind: 'idle' };

/** Shows the message once more, and asks where it should go. */
export function ForwardSheet(props: ForwardSheetProps) {
  const { subject, destinations, carriesMedia, sending = IDLE, onClose } = props;
  const note = forwardImagesNote({
    attachments: subject.attachments.length,
    priorDropped: subject.priorDropped,
    carries: carriesMedia,
  });
  return (
    <KeyboardSheetOverlay onClose={onClose}>
      <SheetCard
        title="Forward message"
        close={{ spoken: 'Close', testID: 'forward-close', onPress: onClose }}
      >
        <Preview subject={subject} carriesMedia={carriesMedia} />
        {note !== undefined && (
          <Text testID="forward-attachment-warning" style={styles.warning}>
            {note}
          </Text>
        )}
        {sending.kind === 'problem' && <Problem {...props} problem={sending} />}
        <ForwardDestinations
          destinations={destinations}
          busyRef={sending.kind === 'busy' ? sending.destRef : null}
          hadProblem={sending.kind === 'problem'}
          onConfirm={props.onConfirm}
        />
      </SheetCard>
    </KeyboardSheetOverlay>
  );
}

function Preview({ subject, carriesMedia }: Pick<ForwardSheetProps, 'subject' | 'carriesMedia'>) {
  const { plain, authorName, body, attachments } = subject;
  return (
    <View style={styles.preview}>
      {!plain && (
        <View style={styles.previewLine}>
          <Icon name="forward" size={13} color={colors.textFaint} />
          <Text numberOfLines={1} style={styles.previewNote}>
            {FORWARD_LABEL} {authorName}
          </Text>
        </View>
      )}
      {body.trim() !== '' && (
        <WrittenText numberOfLines={3} style={styles.body}>
          {snippetOf(body)}
        </WrittenText>
      )}
      {carriesMedia && attachments.length > 0 && (
        <View style={styles.previewLine}>
          <Icon name="paperclip" size={13} color={colors.textFaint} />
          <Text style={styles.previewNote}>{plural(attachments.length, 'attachment')}</Text>
        </View>
      )}
    </View>
  );
}

interface ProblemProps extends Pick<ForwardSheetProps, 'onRetry' | 'onSendWithout'> {
  readonly problem: Extract<ForwardSendState, { kind: 'problem' }>;
}

function Problem({ problem: { text, retryable, without }, onRetry, onSendWithout }: ProblemProps) {
  return (
    <View testID="forward-problem" style={styles.problem}>
      <Text role="alert" style={styles.problemText}>
        {text}
      </Text>
      {(retryable || without) && (
        <View style={styles.problemButtons}>
          {retryable && <ActionButton label="Try again" testID="forward-retry" onPress={onRetry} />}
          {without && (
            <ActionButton
              tone="plain"
              label={`Forward without ${without.count === 1 ? 'it' : 'them'}`}
              testID="forward-without"
              onPress={onSendWithout}
            />
          )}
        </View>
      )}
    </View>
  );
}

const styles = createStyles({
  preview: { gap: space.xs, padding: space.md, borderRadius: radius.md, backgroundColor: colors.bgElevated },
  previewLine: { flexDirection: 'row', alignItems: 'center', gap: 6 },
  previewNote: { flexShrink: 1, color: colors.textFaint, fontSize: typeScale.meta },
  body: { color: colors.text, fontSize: typeScale.bodyLg, lineHeight: 20 },
  warning: { color: colors.warning, fontSize: typeScale.body },
  problem: { gap: 10, padding: space.md, borderRadius: radius.md, backgroundColor: colors.bgElevated },
  problemText: { color: colors.text, fontSize: typeScale.body, lineHeight: 18 },
  problemButtons: { flexDirection: 'row', flexWrap: 'wrap', gap: space.sm },
});
