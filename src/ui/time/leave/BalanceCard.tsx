import { useState } from 'react';
import { View } from 'react-native';
import { formatMinutes } from '../../../time/hours/durations';
import {
  describeCarriedExpiry,
  describeCarriedPot,
  describeEntitlementSplit,
  describeNotCarried,
} from '../../../time/leave/carriedTexts';
import type { MyTime, MyTimeState } from '../../../time/leave/myTime';
import { ActionButton } from '../../controls/ActionButton';
import { IconButton } from '../../controls/IconButton';
import { createStyles } from '../../createStyles';
import { Text } from '../../Text';
import { colors, iconSize, space, touch, typeScale } from '../../theme';
import { Card } from '../kit/Card';
import { HintLine } from '../kit/HintLine';
import { LoadState } from '../kit/LoadState';
import { Why } from '../kit/Why';
import { OwnerOrAbove } from './OwnerOrAbove';
import { hasStatement, type StatementRow, statementRows } from './statementRows';

const [FIRST_YEAR, LAST_YEAR] = [2000, 2200];

interface BalanceCardProps {
  readonly t: MyTimeState;
  readonly myTime: Pick<MyTime, 'setYear' | 'retry'>;
  readonly onAsk: () => void;
}

/** What is left of a year's leave, and how the rest was used. */
export function BalanceCard({ t, myTime, onAsk }: BalanceCardProps) {
  const [isOpen, setOpen] = useState(false);
  const { year, balance, pots, carryOn } = t;
  const isKept = (t.carryPolicy as { enabled?: unknown } | undefined)?.enabled !== false;
  return (
    <Card title="Leave" right={<YearSwitch year={year} onChange={myTime.setYear} />}>
      <Balance t={t} onRetry={myTime.retry} />
      {t.scheduleFrom === null && (
        <Why>
          {'Your working hours haven’t been set up yet, so leave can’t be priced. '}
          {t.actor.isOwner ? (
            'As the owner you can enter your own contract on the org chart, on Rozerivu on your computer.'
          ) : (
            <OwnerOrAbove ownerName={t.ownerName} what="working hours" does=", can enter them." />
          )}
        </Why>
      )}
      <View style={styles.buttons}>
        <ActionButton label="Ask for time off" onPress={onAsk} />
        {balance && hasStatement(balance, year) && (
          <ActionButton
            tone="plain"
            label={isOpen ? 'Hide statement' : 'Statement'}
            onPress={() => setOpen(!isOpen)}
          />
        )}
      </View>
      {carryOn && !isKept && (
        <HintLine>
          {describeNotCarried(pots, year)?.sentence ??
            'Leftover hours don’t carry into the next year in this company.'}
        </HintLine>
      )}
      {isOpen && balance?.entries && (
        <Statement year={year} rows={statementRows(balance, year, t.typeName)} />
      )}
    </Card>
  );
}

interface YearSwitchProps {
  readonly year: string;
  readonly onChange: (year: string) => void;
}

function YearSwitch({ year, onChange }: YearSwitchProps) {
  const number = Number(year);
  const step = (name: 'back' | 'chevronRight', by: number, spoken: string, disabled: boolean) => (
    <IconButton
      name={name}
      variant="plain"
      size={touch.min}
      glyphSize={iconSize.sm}
      accessibilityLabel={spoken}
      disabled={disabled}
      onPress={() => onChange(String(number + by))}
    />
  );
  return (
    <View role="group" aria-label="Leave year" style={styles.years}>
      {step('back', -1, 'Previous leave year', number <= FIRST_YEAR)}
      <Text aria-live="polite" style={styles.year}>
        {year}
      </Text>
      {step('chevronRight', 1, 'Next leave year', number >= LAST_YEAR)}
    </View>
  );
}

function Balance({ t, onRetry }: { readonly t: MyTimeState; readonly onRetry: () => void }) {
  const { balance, balanceSentence, year, pots, pendingMinutes, offline, loadTimedOut } = t;
  if (!balance || !balanceSentence)
    return <LoadState offline={offline} onRetry={onRetry} failed={loadTimedOut} what="Your leave balance" />;
  const { state, headline, secondary } = balanceSentence;
  const carried = pots && describeCarriedPot(pots, year);
  const expiry = pots && describeCarriedExpiry(pots, year);
  const carriedLine = carried && (
    <Text style={styles.line}>{expiry ? `${carried} · ${expiry}` : carried}</Text>
  );
  if (state === 'unset') {
    return (
      <>
        <Text style={styles.headline}>{headline}</Text>
        {carriedLine}
        {pots?.carried && pots.carried.remainingMinutes >= 0 && (
          <HintLine>{`${formatMinutes(pots.carried.remainingMinutes)} of it left`}</HintLine>
        )}
        <Why>
          {t.actor.isOwner ? (
            'You’re the owner, so you set your own on Rozerivu on your computer: Community settings › Time › Leave › Members’ entitlements.'
          ) : (
            <OwnerOrAbove
              ownerName={t.ownerName}
              what="leave"
              does={`, can set your entitlement for ${year}. You’ll see it here the moment they do.`}
            />
          )}
        </Why>
      </>
    );
  }
  const split = describeEntitlementSplit(pots);
  const { entitlementMinutes, usedMinutes = 0 } = balance;
  const entitlement =
    entitlementMinutes === null
      ? `No entitlement for ${year} set yet`
      : `Entitlement ${formatMinutes(entitlementMinutes)}${split ? ` (${split})` : ''}`;
  return (
    <View style={styles.balance}>
      <Text style={[styles.headline, state === 'over' && styles.over]}>
        {headline}
        {secondary && <Text style={styles.secondary}>{`  ${secondary}`}</Text>}
      </Text>
      {pendingMinutes > 0 && (
        <Text style={styles.line}>
          <Text style={styles.strong}>{formatMinutes(pendingMinutes)}</Text>
          {' waiting for a decision'}
        </Text>
      )}
      {carriedLine}
      <HintLine>{`${entitlement} · taken ${formatMinutes(usedMinutes)}`}</HintLine>
    </View>
  );
}

const Statement = ({ year, rows }: { readonly year: string; readonly rows: readonly StatementRow[] }) => (
  <View style={styles.statement}>
    <Text role="heading" aria-level={3} style={styles.strong}>
      {`What ${year}’s leave went on`}
    </Text>
    {rows.length === 0 && <HintLine>{`Nothing taken in ${year} yet.`}</HintLine>}
    {rows.map(({ key, label, value, note }) => (
      <View key={key} style={styles.row}>
        <View style={styles.what}>
          <Text style={styles.line}>{label}</Text>
          {note && <HintLine>{note}</HintLine>}
        </View>
        <Text style={styles.value}>{value}</Text>
      </View>
    ))}
  </View>
);

const styles = createStyles({
  years: { flexDirection: 'row', alignItems: 'center', marginVertical: -space.sm, marginRight: -space.sm },
  year: { color: colors.text, fontSize: typeScale.bodyLg, fontWeight: '600' },
  balance: { gap: space.xs },
  headline: { color: colors.text, fontSize: 20, fontWeight: '700', lineHeight: 26 },
  over: { color: colors.dangerText },
  secondary: { color: colors.textFaint, fontSize: typeScale.bodyLg, fontWeight: '400' },
  line: { color: colors.text, fontSize: typeScale.bodyLg, lineHeight: 20 },
  strong: { color: colors.text, fontSize: typeScale.bodyLg, fontWeight: '700' },
  buttons: { flexDirection: 'row', flexWrap: 'wrap', gap: space.sm },
  statement: { gap: space.sm, paddingTop: space.sm },
  row: { flexDirection: 'row', justifyContent: 'space-between', gap: space.md },
  what: { flex: 1 },
  value: {
    maxWidth: '50%',
    color: colors.text,
    fontSize: typeScale.bodyLg,
    lineHeight: 20,
    fontWeight: '700',
    textAlign: 'right',
  },
});
