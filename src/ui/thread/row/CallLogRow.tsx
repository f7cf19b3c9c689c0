import { useState } from 'react';
import { Pressable, View } from 'react-native';
import {
  ASK_CALL_BACK_LABEL,
  ASKED_CALL_BACK_LABEL,
  CALL_BACK_LABEL,
  type CallEvent,
  type CallRowView,
  callRowView,
} from '../../../vocabulary/callRows';
import { timeLabel } from '../../../vocabulary/dates/timeLabels';
import { HitArea } from '../../controls/HitArea';
import { hitSlopFor } from '../../controls/hitSlop';
import { createStyles } from '../../createStyles';
import { Icon, type IconName } from '../../Icon';
import { Text } from '../../Text';
import { colors, iconSize, space, touch, typeScale } from '../../theme';

const ICONS: Readonly<Record<CallRowView['icon'], IconName>> = {
  outgoing: 'phoneOutgoing',
  incoming: 'phoneIncoming',
  missed: 'phoneMissed',
  declined: 'phoneOff',
};

interface CallLogRowProps {
  readonly event: CallEvent;
  readonly selfUserId: string;
  readonly onCallBack?: () => void;
  readonly callBackDisabled?: boolean;
  /** Only given for the newest call. */
  readonly onAskCallBack?: () => void;
  readonly gapAbove: boolean;
}

/** One call between two people, as a line in their conversation. */
export function CallLogRow({
  event,
  selfUserId,
  onCallBack,
  callBackDisabled = false,
  onAskCallBack,
  gapAbove,
}: CallLogRowProps) {
  const { icon, label, detail, danger, askable } = callRowView(event, selfUserId);
  const facts = [label, detail, timeLabel(event.ts)].filter(Boolean);
  return (
    <View testID={`call-row-${event.id}`} style={[styles.row, gapAbove && styles.gapAbove]}>
      <View style={[styles.line, onCallBack && styles.lineWithButton]}>
        <View role="img" aria-label={facts.join(', ')} style={styles.facts}>
          <Icon
            name={ICONS[icon]}
            size={iconSize.marker}
            color={danger ? colors.dangerText : colors.textFaint}
          />
          <Text style={styles.text}>
            <Text style={[styles.label, danger && styles.danger]}>{label}</Text>
            {facts.slice(1).map((fact) => ` · ${fact}`)}
          </Text>
        </View>
        {onCallBack && (
          <Pressable
            role="button"
            aria-disabled={callBackDisabled}
            testID="call-row-back"
            disabled={callBackDisabled}
            onPress={onCallBack}
            style={({ pressed }) => pressed && styles.pressed}
          >
            <HitArea x={8} y={14} />
            <Text style={[styles.action, callBackDisabled && styles.actionOff]}>{CALL_BACK_LABEL}</Text>
          </Pressable>
        )}
      </View>
      {onAskCallBack && askable && <AskToCallBack onAsk={onAskCallBack} />}
    </View>
  );
}

function AskToCallBack({ onAsk }: { readonly onAsk: () => void }) {
  const [asked, setAsked] = useState(false);
  const ask = () => {
    setAsked(true);
    onAsk();
  };
  return (
    <Pressable
      role="button"
      aria-disabled={asked}
      testID="call-row-ask"
      disabled={asked}
      onPress={ask}
      style={({ pressed }) => [styles.ask, pressed && styles.pressed]}
    >
      <HitArea x={12} y={hitSlopFor(ASK_HEIGHT)} />
      <Text aria-live="polite" style={[styles.action, asked && styles.asked]}>
        {asked ? ASKED_CALL_BACK_LABEL : ASK_CALL_BACK_LABEL}
      </Text>
    </Pressable>
  );
}

const ASK_HEIGHT = 36;

const styles = createStyles({
  row: { alignItems: 'center', paddingHorizontal: space.md, paddingVertical: space.xs },
  gapAbove: { marginTop: space.sm },
  line: { maxWidth: '100%', flexDirection: 'row', alignItems: 'center', gap: space.md },
  lineWithButton: { minHeight: touch.min },
  facts: { flexShrink: 1, flexDirection: 'row', alignItems: 'center', gap: 6 },
  text: { flexShrink: 1, color: colors.textFaint, fontSize: typeScale.meta },
  label: { color: colors.textDim, fontWeight: '600' },
  danger: { color: colors.dangerText },
  pressed: { opacity: 0.6 },
  action: { color: colors.accentText, fontSize: typeScale.meta, fontWeight: '600' },
  actionOff: { color: colors.textFaint },
  ask: { minHeight: ASK_HEIGHT, justifyContent: 'center' },
  asked: { color: colors.textFaint, fontWeight: '400' },
});
