import { useEffect, useState } from 'react';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { systemClock } from '../../../platform/clock';
import { announce } from '../../../platform/screen/announce';
import { toast } from '../../../platform/screen/toast';
import { useStore } from '../../../state/hooks/useStore';
import { createStore } from '../../../state/store';
import {
  createHoursEditor,
  type HoursEditorModel,
  type HoursEditorState,
} from '../../../time/hours/hoursEditor';
import { hoursSubmitLabel, SHORTER_DAY_HINT } from '../../../time/hours/hoursEditorRules';
import { createAskLeave } from '../../../time/leave/askLeave';
import type { MyTime } from '../../../time/leave/myTime';
import type { Community } from '../../../vocabulary/community/communities';
import { ActionButton } from '../../controls/ActionButton';
import { Choice, ChoiceGroup } from '../../controls/Choice';
import { createStyles } from '../../createStyles';
import { closeWithKeyboard } from '../../keyboard/closeWithKeyboard';
import { Text } from '../../Text';
import { colors } from '../../theme';
import { HoursEditor } from '../hours/HoursEditor';
import { HoursOutcome } from '../hours/HoursOutcome';
import { FormSheet } from '../kit/FormSheet';
import { HintLine } from '../kit/HintLine';
import { Why } from '../kit/Why';
import { useScreenModel } from '../useScreenModel';
import { LeaveFields } from './LeaveFields';
import { LeavePrice } from './LeavePrice';
import { OwnerOrAbove } from './OwnerOrAbove';

const TITLE = 'Ask for time off';
const KINDS = [
  ['leave', 'Leave'],
  ['shorter', 'Shorter day'],
  ['swap', 'Swap hours'],
] as const;
type Kind = (typeof KINDS)[number][0];

/** Stands in for the hours editor while the sheet asks for leave. */
const NO_HOURS = createStore(null);

interface AskLeaveSheetProps {
  readonly gateway: MobileGateway;
  readonly community: Community;
  readonly selfId: string;
  readonly myTime: MyTime;
  readonly onClose: () => void;
}

/** Asks for leave, a shorter day or swapped hours. It closes itself once the request is stored. */
export function AskLeaveSheet({ gateway, community, selfId, myTime, onClose }: AskLeaveSheetProps) {
  const t = useStore(myTime);
  const close = closeWithKeyboard(onClose);
  const [kind, setKind] = useState<Kind>('leave');
  const [editor, setEditor] = useState<HoursEditorModel | null>(null);
  useEffect(() => editor?.open(), [editor]);
  const hours = useStore<HoursEditorState | null>(editor ?? NO_HOURS);
  /** Unlike a request, a change without approval shows up nowhere on the page. */
  const land = (isDirect = false) => {
    if (isDirect) toast('Saved');
    else announce('Request sent');
    close();
  };
  const [shown, form] = useScreenModel(() =>
    createAskLeave(gateway, myTime, { onLanded: land }, systemClock),
  );

  if (t.scheduleFrom === null) {
    return (
      <FormSheet
        title={TITLE}
        isBrief
        onClose={onClose}
        buttons={<ActionButton label="OK" onPress={close} />}
      >
        <Why>
          <Text style={styles.reason}>{shown.ability.reason}</Text>
          {' Leave is priced from your contracted hours. '}
          <OwnerOrAbove ownerName={t.ownerName} what="working hours" does=", can enter them." />
        </Why>
      </FormSheet>
    );
  }

  /** Each switch to a change of hours begins with a new editor. */
  const choose = (next: Kind) => {
    if (next === kind) return;
    const options = { shorter: next === 'shorter', onSettled: land };
    setKind(next);
    setEditor(next === 'leave' ? null : createHoursEditor(gateway, community, selfId, options, systemClock));
  };
  const kinds = (
    <ChoiceGroup label="What you need">
      {KINDS.map(([one, word]) => (
        <Choice
          key={one}
          label={word}
          on={kind === one}
          disabled={hours?.pending || shown.sending}
          onPress={() => choose(one)}
        />
      ))}
    </ChoiceGroup>
  );
  if (editor && hours) {
    const hasEdits = hours.edits.length > 0;
    return (
      <FormSheet
        title={TITLE}
        error={hours.error}
        outcome={hasEdits && <HoursOutcome shown={hours} />}
        onClose={onClose}
        buttons={
          <>
            <ActionButton tone="plain" label="Close" onPress={close} />
            {hasEdits && (
              <ActionButton
                label={hoursSubmitLabel(hours.pending, hours.direct)}
                disabled={!hours.canSubmit}
                onPress={editor.submit}
              />
            )}
          </>
        }
      >
        {kinds}
        {kind === 'shorter' && <HintLine>{SHORTER_DAY_HINT}</HintLine>}
        <HoursEditor
          key={kind}
          gateway={gateway}
          community={community}
          selfId={selfId}
          swaps={kind === 'swap'}
          shown={hours}
          editor={editor}
        />
      </FormSheet>
    );
  }
  return (
    <FormSheet
      title={TITLE}
      error={shown.error}
      outcome={
        shown.live === '' ? shown.preview && <LeavePrice preview={shown.preview} /> : <Why>{shown.live}</Why>
      }
      status={shown.route}
      onClose={onClose}
      buttons={
        <>
          <ActionButton tone="plain" label="Cancel" onPress={close} />
          <ActionButton
            label={shown.sending ? 'Sending…' : 'Send request'}
            disabled={!shown.canSend}
            onPress={form.send}
          />
        </>
      }
    >
      {kinds}
      <LeaveFields t={t} shown={shown} form={form} />
    </FormSheet>
  );
}

const styles = createStyles({ reason: { color: colors.text, fontWeight: '700' } });
