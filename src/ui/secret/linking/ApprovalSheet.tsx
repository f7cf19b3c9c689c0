import { type ReactNode, useState } from 'react';
import { View } from 'react-native';
import type { SecretWaitingDevice } from '../../../secretchat/sync/syncState';
import { secretWaitingText } from '../../../secretchat/texts/contacts';
import { SECRET_SHOW_NUMBERS, secretConfirmText } from '../../../secretchat/texts/dialogs';
import { secretPaneText } from '../../../secretchat/texts/pane';
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import { BottomSheet } from '../../overlays/BottomSheet';
import { NewlyShown } from '../../overlays/NewlyShown';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { type ApprovalSheetMode, scanAgainFits } from './approvalSheets';
import type { ApprovalQuestion } from './approvalSurface';
import { RunCard } from './RunCard';
import { secretRunText } from './runText';

const TEXT = secretPaneText.run;

interface ApprovalSheetProps {
  readonly mode: ApprovalSheetMode;
  readonly onClose: () => void;
  readonly onScan: () => void;
  readonly onCancelRun: () => void;
  /** False once the run can't be cancelled any more. */
  readonly cancellable?: boolean;
}

/** The approver's sheet: announces a waiting device, asks whether to approve it, and shows how the run proceeds. */
export function ApprovalSheet({ mode, onClose, onScan, ...run }: ApprovalSheetProps) {
  const scanAgain = { onScan, onClose };
  return (
    <BottomSheet scrollable onClose={onClose} accessibilityLabel="Approve a new device">
      {mode.kind === 'question' && <Question key={mode.question.id} question={mode.question} />}
      {mode.kind === 'starting' && (
        <Body>
          <Heading>{TEXT.starting}</Heading>
        </Body>
      )}
      {mode.kind === 'hint' && <WaitingHint device={mode.device} onScan={onScan} onClose={onClose} />}
      {mode.kind === 'error' && (
        <Asking question="error">
          <Text aria-live="polite" style={[styles.text, styles.error]}>
            {mode.text}
          </Text>
          <Ending {...scanAgain} canScan />
        </Asking>
      )}
      {mode.kind === 'run' && (
        <>
          <RunCard run={mode.run} onCancel={run.onCancelRun} cancellable={run.cancellable} />
          {!secretRunText(mode.run).live && (
            <Asking question={mode.run.phase}>
              <Ending {...scanAgain} canScan={scanAgainFits(mode.run)} />
            </Asking>
          )}
        </>
      )}
    </BottomSheet>
  );
}

const Body = ({ children }: { readonly children: ReactNode }) => <View style={styles.body}>{children}</View>;

/** Makes buttons that replace others ignore presses for a moment: one of them gives the keys to the new device. */
const Asking = ({ question, children }: { readonly question: string; readonly children: ReactNode }) => (
  <NewlyShown question={question} style={styles.body}>
    {children}
  </NewlyShown>
);

const Heading = ({ children }: { readonly children: string }) => (
  <Text role="heading" aria-live="polite" style={styles.heading}>
    {children}
  </Text>
);

function Question({ question }: { readonly question: ApprovalQuestion }) {
  const [numbersShown, setNumbersShown] = useState(false);
  const text = secretConfirmText(question.request);
  if (!text) return null;
  const { numbers } = text;
  const { message, detail, ok } = (numbersShown && numbers) || text;
  return (
    <Asking question={`${question.id} ${numbersShown}`}>
      <Heading>{message}</Heading>
      <Text style={styles.text}>{detail}</Text>
      <ActionButton label={ok} onPress={() => question.answer(true)} />
      {numbers && !numbersShown && (
        <ActionButton tone="quiet" label={SECRET_SHOW_NUMBERS} onPress={() => setNumbersShown(true)} />
      )}
      <ActionButton tone="quiet" label="Cancel" onPress={() => question.answer(false)} />
    </Asking>
  );
}

interface WaitingHintProps {
  readonly device: SecretWaitingDevice;
  readonly onScan: () => void;
  readonly onClose: () => void;
}

function WaitingHint({ device, onScan, onClose }: WaitingHintProps) {
  const { title, body, action } = secretWaitingText(device);
  return (
    <Asking question={device.fromSession}>
      <Heading>{title}</Heading>
      <Text style={styles.text}>{body}</Text>
      <ActionButton label={action} onPress={onScan} />
      <ActionButton tone="quiet" label={TEXT.notNow} onPress={onClose} />
      <Text style={styles.note}>{TEXT.laterHint}</Text>
    </Asking>
  );
}

interface EndingProps {
  readonly canScan: boolean;
  readonly onScan: () => void;
  readonly onClose: () => void;
}

const Ending = ({ canScan, onScan, onClose }: EndingProps) =>
  canScan ? (
    <>
      <Text style={styles.note}>{TEXT.scanAgainHint}</Text>
      <ActionButton label={TEXT.scanAgain} onPress={onScan} />
      <ActionButton tone="quiet" label={TEXT.close} onPress={onClose} />
      <Text style={styles.note}>{TEXT.laterHint}</Text>
    </>
  ) : (
    <ActionButton tone="quiet" label={TEXT.done} onPress={onClose} />
  );

const styles = createStyles({
  body: { gap: space.md, paddingHorizontal: space.lg, paddingVertical: space.sm },
  heading: { color: colors.text, fontSize: 17, fontWeight: '700' },
  text: { color: colors.textDim, fontSize: typeScale.bodyLg, lineHeight: 20 },
  error: { color: colors.dangerText },
  note: { color: colors.textFaint, fontSize: typeScale.meta, lineHeight: 16 },
});
