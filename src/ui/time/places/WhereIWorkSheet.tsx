import { useMemo } from 'react';
import { View } from 'react-native';
import { systemClock } from '../../../platform/clock';
import { compareText } from '../../../platform/locale';
import type { Readable } from '../../../state/store';
import { createWhereIWork, type WhereIWork, type WhereIWorkState } from '../../../time/places/whereIWork';
import { WORK_LOCATION_GLYPH } from '../../../time/places/workPlaces';
import type { WorkReadState } from '../../../time/places/workRead';
import type { TimeGateway } from '../../../time/timeGateway';
import type { Community } from '../../../vocabulary/community/communities';
import type { CalendarDay } from '../../../vocabulary/dates/calendar';
import { calendarDayLabel } from '../../../vocabulary/dates/timeLabels';
import { deviceTimeZone, listTimeZones } from '../../../vocabulary/dates/zones';
import { MAX_WORK_PLACE_LEN } from '../../../vocabulary/limits';
import { describedBy } from '../../browserProps';
import { ActionButton } from '../../controls/ActionButton';
import { Choice, ChoiceGroup, FieldLabel } from '../../controls/Choice';
import { SpokenHint } from '../../controls/SpokenHint';
import { TextEntry } from '../../controls/TextEntry';
import { createStyles } from '../../createStyles';
import { closeWithKeyboard } from '../../keyboard/closeWithKeyboard';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { DayRangeCalendar } from '../DayRangeCalendar';
import { FormSheet } from '../kit/FormSheet';
import { HintLine } from '../kit/HintLine';
import { LiveRegion } from '../kit/LiveRegion';
import { useScreenModel } from '../useScreenModel';
import { FormButtons } from './FormButtons';
import { zoneSuggestions } from './zoneSuggestions';

const KINDS = [
  ['home', 'Home'],
  ['office', 'Office'],
  ['away', 'Somewhere else'],
] as const;
const PARTS = [
  ['day', 'Whole day'],
  ['am', 'Morning'],
  ['pm', 'Afternoon'],
] as const;
const CLEARS = { day: 'Clear this day', am: 'Clear the morning', pm: 'Clear the afternoon' } as const;

interface WhereIWorkSheetProps {
  readonly gateway: TimeGateway;
  readonly community: Community;
  readonly selfId: string;
  /** The day that the sheet opens on; later changes have no effect. */
  readonly day: CalendarDay;
  readonly todayKey: CalendarDay;
  readonly read: Readable<WorkReadState>;
  readonly onClose: () => void;
}

/** Says where one works on a day or several. It closes itself once that is saved. */
export function WhereIWorkSheet(props: WhereIWorkSheetProps) {
  const { gateway, community, selfId, day, todayKey, read, onClose } = props;
  const close = closeWithKeyboard(onClose);
  const [shown, form] = useScreenModel(() =>
    createWhereIWork(gateway, community, selfId, read, { day, onSaved: close }, systemClock),
  );
  const { draft, oneDay, stretch, limitWarning } = shown;
  const { offices, window } = read.get();
  const labelOf = (one: CalendarDay) => calendarDayLabel(one, todayKey);
  const runOf = ({ fromDay, toDay }: { fromDay: CalendarDay; toDay: CalendarDay }) =>
    fromDay === toDay ? labelOf(fromDay) : `${labelOf(fromDay)} – ${labelOf(toDay)}`;

  return (
    <FormSheet
      title="Where I work"
      error={shown.flight.error}
      status={shown.status}
      onClose={onClose}
      buttons={
        <FormButtons
          form={shown}
          clearLabel={oneDay ? CLEARS[draft.part] : 'Clear these days'}
          clearBlocked={shown.clearBlocked}
          onCancel={close}
          onClear={form.clear}
          onSave={form.save}
        />
      }
    >
      <ChoiceGroup label="Where">
        {KINDS.map(([kind, word]) => (
          <Choice
            key={kind}
            label={`${WORK_LOCATION_GLYPH[kind]} ${word}`}
            spoken={word}
            on={draft.kind === kind}
            onPress={() => form.set({ kind })}
          />
        ))}
      </ChoiceGroup>
      {draft.kind === 'office' && offices.length > 0 && (
        <ChoiceGroup label="Which office">
          {[{ id: '', name: 'Any office' }, ...offices].map(({ id, name }) => (
            <Choice
              key={id}
              label={name}
              on={draft.officeId === id}
              onPress={() => form.set({ officeId: id })}
            />
          ))}
        </ChoiceGroup>
      )}
      {draft.kind === 'away' && <AwayFields draft={draft} form={form} offices={offices} />}
      <View style={styles.days}>
        <FieldLabel>{runOf(draft)}</FieldLabel>
        <DayRangeCalendar
          from={draft.fromDay}
          to={draft.toDay}
          minDay={window.fromDay}
          maxDay={window.toDay}
          todayKey={todayKey}
          onChange={(fromDay, toDay) => form.set({ fromDay, toDay })}
        />
        {stretch && (
          <ActionButton
            tone="plain"
            label={`Change the whole stretch (${runOf(stretch)})`}
            onPress={() => form.set({ fromDay: stretch.fromDay, toDay: stretch.toDay, part: 'day' })}
          />
        )}
      </View>
      {oneDay && (
        <ChoiceGroup label="How much of the day">
          {PARTS.map(([part, word]) => (
            <Choice key={part} label={word} on={draft.part === part} onPress={() => form.pickPart(part)} />
          ))}
        </ChoiceGroup>
      )}
      <LiveRegion>{limitWarning !== null && <Text style={styles.warning}>{limitWarning}</Text>}</LiveRegion>
    </FormSheet>
  );
}

const ZONE_HINT = 'place-zone-hint';

interface AwayFieldsProps {
  readonly draft: WhereIWorkState['draft'];
  readonly form: Pick<WhereIWork, 'set'>;
  readonly offices: WorkReadState['offices'];
}

function AwayFields({ draft, form, offices }: AwayFieldsProps) {
  const zones = useMemo(() => listTimeZones(), []);
  const known = useMemo(
    () =>
      [...new Set([...zones, deviceTimeZone(), ...offices.map((office) => office.zone)])]
        .filter(Boolean)
        .sort(compareText),
    [zones, offices],
  );
  const canSuggest = zones.length > 1;
  const zoneHint = canSuggest
    ? 'Type a city in the zone’s name, then pick it'
    : 'Type the zone’s full name, such as Africa/Johannesburg';
  return (
    <>
      <View style={styles.field}>
        <FieldLabel>Place</FieldLabel>
        <TextEntry
          aria-label="Place"
          placeholder="Cape Town"
          maxLength={MAX_WORK_PLACE_LEN}
          value={draft.place}
          onChangeText={(place) => form.set({ place })}
        />
      </View>
      <View style={styles.field}>
        <FieldLabel>Its time zone (optional)</FieldLabel>
        <TextEntry
          aria-label="Its time zone"
          accessibilityHint={zoneHint}
          {...describedBy(ZONE_HINT)}
          placeholder="Africa/Johannesburg"
          autoCapitalize="none"
          autoCorrect={false}
          value={draft.zone}
          onChangeText={(zone) => form.set({ zone })}
        />
        <SpokenHint id={ZONE_HINT} text={zoneHint} />
        {zoneSuggestions(draft.zone, known).map((zone) => (
          <ActionButton
            tone="plain"
            key={zone}
            label={zone}
            spoken={`Use ${zone}`}
            onPress={() => form.set({ zone })}
          />
        ))}
        <HintLine>
          {canSuggest
            ? 'With a time zone, colleagues see the time it is there.'
            : 'With a time zone, colleagues see the time it is there. Type its full name, such as Africa/Johannesburg.'}
        </HintLine>
      </View>
    </>
  );
}

const styles = createStyles({
  field: { gap: space.sm },
  days: { gap: space.sm },
  warning: { color: colors.warning, fontSize: typeScale.body, lineHeight: 18 },
});
