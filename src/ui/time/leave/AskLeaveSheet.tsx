import { useState } from 'react';
import { StyleSheet } from 'react-native';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { systemClock } from '../../../platform/clock';
import { useStore } from '../../../state/hooks/useStore';
import { SHORTER_DAY_HINT } from '../../../time/hours/hoursEditorRules';
import { createAskLeave } from '../../../time/leave/askLeave';
import type { MyTime } from '../../../time/leave/myTime';
import type { Community } from '../../../vocabulary/community/communities';
import { closeWithKeyboard } from '../../keyboard/closeWithKeyboard';
import { Text } from '../../Text';
import { colors } from '../../theme';
import { HoursEditor } from '../hours/HoursEditor';
import { Chip, ChipGroup } from '../kit/Chip';
import { FormSheet } from '../kit/FormSheet';
import { HintLine } from '../kit/HintLine';
import { SmallButton } from '../kit/SmallButton';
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
  const [isLocked, setLocked] = useState(false);
  const [shown, form] = useScreenModel(() =>
    createAskLeave(gateway, myTime, { onLanded: close }, systemClock),
  );

  if (t.scheduleFrom === null) {
    return (
      <FormSheet title={TITLE} onClose={onClose} buttons={<SmallButton primary label="OK" onPress={close} />}>
        <Why>
          <Text style={styles.reason}>{shown.ability.reason}</Text>
          {' Leave is priced from your contracted hours. '}
          <OwnerOrAbove ownerName={t.ownerName} what="working hours" does=", can enter them." />
        </Why>
      </FormSheet>
    );
  }

  const kinds = (
    <ChipGroup label="What you need">
      {KINDS.map(([one, word]) => (
        <Chip
          key={one}
          label={word}
          on={kind === one}
          disabled={isLocked || shown.sending}
          onPress={() => setKind(one)}
        />
      ))}
    </ChipGroup>
  );
  if (kind !== 'leave') {
    return (
      <FormSheet title={TITLE} onClose={onClose} buttons={<SmallButton label="Close" onPress={close} />}>
        {kinds}
        {kind === 'shorter' && <HintLine>{SHORTER_DAY_HINT}</HintLine>}
        <HoursEditor
          key={kind}
          gateway={gateway}
          community={community}
          selfId={selfId}
          kind={kind}
          onDone={close}
          onPendingChange={setLocked}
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
          <SmallButton label="Cancel" onPress={close} />
          <SmallButton
            primary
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

const styles = StyleSheet.create({ reason: { color: colors.text, fontWeight: '700' } });
