import { memo, useMemo, useState } from 'react';
import { View } from 'react-native';
import type { MobileGateway } from '../../../phone/mobileGateway';
import { useMinute } from '../../../state/hooks/useMinute';
import { describeScheduleRequest } from '../../../time/approvals/hoursRequestText';
import {
  askerOf,
  cancelAbility,
  HOURS_WITHDRAW_CONFIRM,
  hoursRequestTitle,
  hoursRequestWhen,
  type LeaveAct,
  leaveActLabel,
  leaveApproverName,
  leaveConfirmText,
  leaveRequestTitle,
  leaveShowsUndo,
  myRequestItems,
  requestChipLabel,
  todayNow,
} from '../../../time/approvals/requestCards';
import { parseRequestState } from '../../../time/approvals/requestStates';
import { type TimeAbility, timeAbility } from '../../../time/approvals/timeAbility';
import { HOURS_OFFLINE } from '../../../time/hours/hoursEditorRules';
import {
  describeLeaveRequest,
  leaveRequestWhen,
  type RequestTextContext,
} from '../../../time/leave/leaveTexts';
import type { MyTimeState } from '../../../time/leave/myTime';
import type { HoursRequest, LeaveRequest } from '../../../time/records';
import { createTimePresses, type TimePresses } from '../../../time/requestPresses';
import { HOUR_MS } from '../../../vocabulary/dates/calendar';
import { ActionButton } from '../../controls/ActionButton';
import { useConnectionWait } from '../../controls/connectionWait';
import { createStyles } from '../../createStyles';
import { space } from '../../theme';
import { askToKeep } from '../askToKeep';
import { Card } from '../kit/Card';
import { HintLine } from '../kit/HintLine';
import { LoadState } from '../kit/LoadState';
import { NearRow } from '../NearRow';
import { useFirstFew } from '../useFirstFew';
import { useInFlight } from '../useInFlight';
import { RequestRow } from './RequestRow';

const TITLES: Readonly<Record<LeaveAct, string>> = {
  withdraw: 'Withdraw this request?',
  cancel: 'Cancel this leave?',
  undo: 'Undo this leave?',
};
const BUTTONS: Readonly<Record<LeaveAct, string>> = {
  withdraw: 'Withdraw',
  cancel: 'Cancel leave',
  undo: 'Undo',
};

const FIRST_SHOWN = 8;
const ROW_HEIGHT = 100;

interface RequestsCardProps {
  readonly t: MyTimeState;
  readonly gateway: MobileGateway;
  readonly onRetry: () => void;
}

/** What the member has asked for, and what became of it. */
export function RequestsCard({ t, gateway, onRetry }: RequestsCardProps) {
  const { mine, hoursMine, offline } = t;
  // Whole hours, since the rows only name days: each minute would draw all of them again.
  const now = Math.floor(useMinute() / HOUR_MS) * HOUR_MS;
  const context = useMemo(() => {
    const { actor, ownerId, nameOf, managerId, mayBeLost } = t;
    return { viewerId: actor.userId, ownerId, now, nameOf, managerId, mayBeLost };
  }, [t, now]);
  const [presses] = useState(() => createTimePresses(gateway, t.communityId));
  const row = { t, gateway, context, presses };
  const items = mine ? myRequestItems(mine, hoursMine) : [];
  const isWaiting = !mine || (items.length === 0 && !hoursMine);
  const { count, showAll } = useFirstFew(items.length, FIRST_SHOWN);
  return (
    <Card title="My requests">
      {isWaiting && (
        <LoadState offline={offline} onRetry={onRetry} failed={t.loadTimedOut} what="Your requests" />
      )}
      {!isWaiting && items.length === 0 && (
        <HintLine>Nothing yet. Asking for time off shows what it costs before you send it.</HintLine>
      )}
      {/* The inner keys are states: a new state is the answer to the last press, so the row starts over. */}
      {items.slice(0, count).map((item, i) => {
        const isLeave = item.kind === 'leave';
        return (
          <NearRow
            key={isLeave ? item.r.id : `hours:${item.h.id}`}
            height={ROW_HEIGHT}
            text={isLeave ? leaveRequestWhen(item.r, t.todayKey) : hoursRequestWhen(item.h, t.todayKey)}
            atOnce={i <= FIRST_SHOWN}
          >
            {isLeave ? (
              <LeaveRow key={item.r.state} request={item.r} {...row} />
            ) : (
              <HoursRow key={item.h.state} request={item.h} {...row} />
            )}
          </NearRow>
        );
      })}
      {showAll && <ActionButton tone="plain" label={`Show all ${items.length} requests`} onPress={showAll} />}
    </Card>
  );
}

interface RowProps<R> {
  readonly request: R;
  readonly t: MyTimeState;
  readonly gateway: MobileGateway;
  readonly context: RequestTextContext;
  readonly presses: TimePresses;
}

const abilityFor = (
  action: 'cancelRequest' | 'undoLeave',
  t: MyTimeState,
  request: LeaveRequest | HoursRequest,
) =>
  timeAbility(action, t.actor, t.self, {
    isCompany: t.isCompany,
    requestState: parseRequestState(request.state),
    requestedBy: askerOf(request),
  });

const LeaveRow = memo(({ request, t, gateway, context, presses }: RowProps<LeaveRequest>) => {
  const { id, state, typeId, note } = request;
  const deducts = t.typeDeducts(typeId);
  const [{ busy, error }, flight] = useInFlight(gateway);
  const isWaiting = useConnectionWait();
  const isKnown = parseRequestState(state) === state;
  const withdraw = abilityFor('cancelRequest', t, request);
  const undo = abilityFor('undoLeave', t, request);
  const cancel = cancelAbility(t, request);
  const canUndo = leaveShowsUndo(undo, cancel);
  const offered: readonly (readonly [LeaveAct, TimeAbility])[] = [
    ...(withdraw.state === 'hidden' ? [] : [['withdraw', withdraw] as const]),
    ...(cancel.state === 'enabled' ? [['cancel', cancel] as const] : []),
    ...(canUndo ? [['undo', undo] as const] : []),
  ];
  const acts = isKnown ? offered : [];
  const cancelWhy = cancel.state === 'disabled' && !(canUndo && undo.state === 'enabled') && cancel.reason;

  const act = (what: LeaveAct) =>
    flight.press(what === 'undo' ? presses.undoLeave(id) : presses.cancelLeave(id, what === 'cancel'));
  const ask = (what: LeaveAct) => {
    const toldName = leaveApproverName(request, context.viewerId, context.nameOf);
    const mayBeLost = t.mayBeLost({ fromDay: request.fromDay, undoneOn: todayNow(t) });
    const message = leaveConfirmText(what, request, { deducts, toldName, mayBeLost });
    askToKeep(TITLES[what], message, leaveActLabel(what, false), () => act(what));
  };

  return (
    <RequestRow
      title={leaveRequestTitle(t.typeName(typeId), request)}
      chip={requestChipLabel(state, 'leave')}
      state={state}
      when={leaveRequestWhen(request, t.todayKey)}
      status={describeLeaveRequest(request, deducts === undefined ? context : { ...context, deducts })}
      note={note}
      error={error}
    >
      {cancelWhy && <HintLine>{cancelWhy}</HintLine>}
      {acts.length > 0 && (
        <View style={styles.buttons}>
          {acts.map(([what, ability]) => (
            <ActionButton
              tone="plain"
              key={what}
              label={busy ? leaveActLabel(what, true) : BUTTONS[what]}
              disabled={busy || t.offline || ability.state === 'disabled'}
              onPress={() => ask(what)}
            />
          ))}
        </View>
      )}
      {acts.map(([what, { reason }]) => reason && <HintLine key={what}>{reason}</HintLine>)}
      {acts.length > 0 && isWaiting && <HintLine>{HOURS_OFFLINE}</HintLine>}
    </RequestRow>
  );
});

const HoursRow = memo(({ request, t, gateway, context, presses }: RowProps<HoursRequest>) => {
  const { id, state, note } = request;
  const [{ busy, error }, flight] = useInFlight(gateway);
  const isWaiting = useConnectionWait();
  const withdraw = () => flight.press(presses.withdrawHours(id));
  const canWithdraw = state === 'pending' && abilityFor('cancelRequest', t, request).state === 'enabled';
  return (
    <RequestRow
      title={hoursRequestTitle(request)}
      chip={requestChipLabel(state, 'hours')}
      state={state}
      when={hoursRequestWhen(request, t.todayKey)}
      status={describeScheduleRequest(request, context)}
      note={note}
      error={error}
    >
      {canWithdraw && (
        <View style={styles.buttons}>
          <ActionButton
            tone="plain"
            label={busy ? 'Withdrawing…' : 'Withdraw'}
            disabled={busy || t.offline}
            onPress={() => askToKeep(TITLES.withdraw, HOURS_WITHDRAW_CONFIRM, 'Withdraw', withdraw)}
          />
        </View>
      )}
      {canWithdraw && isWaiting && <HintLine>{HOURS_OFFLINE}</HintLine>}
    </RequestRow>
  );
});

const styles = createStyles({
  buttons: { flexDirection: 'row', flexWrap: 'wrap', gap: space.sm, paddingTop: space.xs },
});
