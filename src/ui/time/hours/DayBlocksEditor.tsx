import type { ReactNode } from 'react';
import { View } from 'react-native';
import { blockEnd, type DayBlocks, dayBlockMinutes, MINUTES_PER_DAY } from '../../../time/hours/dayBlocks';
import { formatMinutes, minutesToHhmm } from '../../../time/hours/durations';
import { nextBlockSeed } from '../../../time/hours/hoursEditorRules';
import type { DayBlock } from '../../../time/records';
import { MAX_BLOCKS_PER_DAY } from '../../../vocabulary/limits';
import { ActionButton } from '../../controls/ActionButton';
import { createStyles } from '../../createStyles';
import { space } from '../../theme';
import { HintLine } from '../kit/HintLine';
import { Stepper, TIME_STEP } from '../kit/Stepper';
import { DayPanel } from './DayPanel';

const HOUR = 60;

interface DayBlocksEditorProps {
  readonly name: string;
  /** The name by which `moveTo` finds the heading. */
  readonly headingOf: string;
  /** Not sorted, so that rows stay under the finger. */
  readonly blocks: DayBlocks;
  readonly rulesLine: string | null;
  readonly onChange: (blocks: DayBlocks) => void;
  /** Further buttons, beside "Add a block". */
  readonly children?: ReactNode;
}

/** The working hours of one day, block by block. */
export function DayBlocksEditor(props: DayBlocksEditorProps) {
  const { name, headingOf, blocks, rulesLine, onChange, children } = props;
  const minutes = dayBlockMinutes(blocks);
  return (
    <DayPanel
      name={name}
      headingOf={headingOf}
      figure={minutes === 0 ? 'not working' : formatMinutes(minutes)}
    >
      {blocks.map((block, i) => (
        <BlockFields
          // biome-ignore lint/suspicious/noArrayIndexKey: a block is known by its place alone
          key={i}
          name={name}
          block={block}
          number={blocks.length > 1 ? i + 1 : null}
          onChange={(next) => onChange(blocks.with(i, next))}
          onRemove={() => onChange(blocks.toSpliced(i, 1))}
        />
      ))}
      {rulesLine !== null && <HintLine>{rulesLine}</HintLine>}
      <View style={styles.buttons}>
        {blocks.length === 1 && (
          <ActionButton
            tone="plain"
            label="Not working"
            spoken={`Not working on ${name}`}
            onPress={() => onChange([])}
          />
        )}
        {blocks.length < MAX_BLOCKS_PER_DAY && (
          <ActionButton
            tone="plain"
            label="Add a block"
            spoken={`Add a block on ${name}`}
            onPress={() => onChange([...blocks, nextBlockSeed(blocks)])}
          />
        )}
        {children}
      </View>
    </DayPanel>
  );
}

interface BlockFieldsProps {
  readonly name: string;
  readonly block: DayBlock;
  /** Null for the only block of a day. */
  readonly number: number | null;
  readonly onChange: (block: DayBlock) => void;
  readonly onRemove: () => void;
}

function BlockFields({ name, block, number, onChange, onRemove }: BlockFieldsProps) {
  const start = block.startMinute;
  const end = blockEnd(block);
  const labelOf = (word: string) => (number === null ? word : `${word} (block ${number})`);
  const spokenOf = (word: string) =>
    number === null ? `${name}, ${word}` : `${name}, block ${number} ${word}`;
  return (
    <View style={styles.block}>
      <View style={styles.times}>
        <Stepper
          label={labelOf('From')}
          spokenLabel={spokenOf('from')}
          minute={start}
          min={0}
          max={Math.max(start, end - TIME_STEP)}
          fallback={start}
          longStep={HOUR}
          onChange={(minute) => onChange({ startMinute: minute, minutes: Math.max(0, end - minute) })}
        />
        <Stepper
          label={labelOf('Until')}
          spokenLabel={spokenOf('until')}
          minute={end}
          min={Math.min(end, start + TIME_STEP)}
          max={MINUTES_PER_DAY}
          fallback={end}
          longStep={HOUR}
          onChange={(minute) => onChange({ startMinute: start, minutes: Math.max(0, minute - start) })}
        />
      </View>
      {number !== null && (
        <View style={styles.buttons}>
          <ActionButton
            tone="plain"
            label={`Remove block ${number}`}
            spoken={`Remove the ${minutesToHhmm(start)} block on ${name}`}
            onPress={onRemove}
          />
        </View>
      )}
    </View>
  );
}

const styles = createStyles({
  block: { gap: space.sm },
  times: { flexDirection: 'row', flexWrap: 'wrap', gap: space.md },
  buttons: { flexDirection: 'row', flexWrap: 'wrap', gap: space.sm },
});
