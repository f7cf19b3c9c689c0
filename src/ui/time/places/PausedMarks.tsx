import { useEffect } from 'react';
import { View } from 'react-native';
import { useStore } from '../../../state/hooks/useStore';
import { CLEAR_MARKS_CONFIRM, type ClearMarks, WORK_PAUSED_TEXT } from '../../../time/places/clearMarks';
import type { Community } from '../../../vocabulary/community/communities';
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import { showAlert } from '../../overlays/alert';
import { Text } from '../../Text';
import { colors, typeScale } from '../../theme';
import { Card } from '../kit/Card';
import { HintLine } from '../kit/HintLine';
import { LiveRegion } from '../kit/LiveRegion';
import { Why } from '../kit/Why';

interface PausedMarksProps {
  readonly community: Community;
  readonly clearMarks: ClearMarks;
  /** Whether the server has usual weeks, which are then cleared too. */
  readonly withUsualWeek: boolean;
  readonly online: boolean;
}

/** Replaces the card of work locations in a company that has switched them off: members can clear their own marks. */
export function PausedMarks({ community, clearMarks, withUsualWeek, online }: PausedMarksProps) {
  const run = useStore(clearMarks);
  const isOurs = run.communityId === community.id;
  const ask = () => {
    const { title, body, confirm, cancel } = CLEAR_MARKS_CONFIRM;
    showAlert(title, body, [
      { text: cancel, style: 'cancel' },
      { text: confirm, style: 'destructive', onPress: () => clearMarks.begin(community, withUsualWeek) },
    ]);
  };
  return (
    <Card title="Where people work">
      <HintLine>{WORK_PAUSED_TEXT}</HintLine>
      <LiveRegion>
        {isOurs && run.error !== null && <Why>{run.error}</Why>}
        {isOurs && run.cleared && !run.busy && <Text style={styles.done}>Your marks are cleared.</Text>}
      </LiveRegion>
      <View style={styles.buttons}>
        <ActionButton
          tone="plain"
          label={isOurs && run.busy ? 'Clearing…' : 'Clear my marks'}
          disabled={run.busy || !online}
          hint={run.busy && !isOurs ? 'Your marks in another company are being cleared.' : undefined}
          onPress={ask}
        />
      </View>
    </Card>
  );
}

/** Forgets the result of clearing marks once new marks can be made. */
export function useForgottenRun(clearMarks: ClearMarks, communityId: string, enabled: boolean): void {
  useEffect(() => {
    const run = clearMarks.get();
    if (enabled && !run.busy && run.communityId === communityId) clearMarks.reset();
  }, [clearMarks, communityId, enabled]);
}

const styles = createStyles({
  done: { color: colors.textDim, fontSize: typeScale.body },
  buttons: { flexDirection: 'row' },
});
