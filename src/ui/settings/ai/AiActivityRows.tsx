import type { AiActivityEntry } from '../../../gateway/ai/records';
import {
  AI_ACTIVITY_CLEAR,
  AI_ACTIVITY_EMPTY,
  AI_ACTIVITY_FOOTNOTE,
  aiActivityCountText,
  aiActivityText,
} from '../../../vocabulary/aiTexts';
import { SEND_ONCE_ONLINE } from '../../../vocabulary/chat/pendingRows';
import { relativeSince } from '../../../vocabulary/dates/timeLabels';
import { SettingsAction } from '../../controls/settings/SettingsAction';
import { SettingsItemRow } from '../../controls/settings/SettingsItemRow';
import { SettingsNote } from '../../controls/settings/SettingsNote';
import { CANCEL, showAlert } from '../../overlays/alert';
import { MovingRows } from '../../overlays/MovingRows';

interface AiActivityRowsProps {
  /** Null while loading. */
  readonly entries: readonly AiActivityEntry[] | null;
  readonly now: number;
  readonly connected: boolean;
  readonly onDelete: (entryId: string) => void;
  /** Deletes all entries. */
  readonly onClear?: () => void;
  /** Adds the token's name to each entry, for entries of several tokens. */
  readonly showToken?: boolean;
  readonly emptyText?: string;
}

const askClear = (onClear: () => void) =>
  showAlert(`${AI_ACTIVITY_CLEAR}?`, 'The log of what it did is gone then. Messages it sent stay.', [
    CANCEL,
    { text: 'Delete', style: 'destructive', onPress: onClear },
  ]);

/** The log of what AI tools did with their tokens. */
export function AiActivityRows(props: AiActivityRowsProps) {
  const { entries, now, connected, onDelete, onClear } = props;
  const { showToken = false, emptyText = AI_ACTIVITY_EMPTY } = props;
  if (!entries) return <SettingsNote>Loading…</SettingsNote>;
  if (entries.length === 0) return <SettingsNote>{emptyText}</SettingsNote>;
  return (
    <MovingRows>
      {entries.map(({ id, tokenName, kind, target, count, at }) => {
        const label = `${showToken ? `${tokenName}: ` : ''}${aiActivityText(kind, target)}${aiActivityCountText(count)}`;
        return (
          <SettingsItemRow
            key={id}
            title={label}
            sub={relativeSince('', at, now).trim()}
            action={
              connected
                ? {
                    label: 'Delete',
                    tone: 'danger',
                    accessibilityLabel: `Delete “${label}” from the log`,
                    onPress: () => onDelete(id),
                  }
                : undefined
            }
          />
        );
      })}
      {!connected && <SettingsNote>{SEND_ONCE_ONLINE}</SettingsNote>}
      {onClear && (
        <SettingsAction
          tone="danger"
          disabled={!connected}
          label={AI_ACTIVITY_CLEAR}
          onPress={() => askClear(onClear)}
        />
      )}
      <SettingsNote>{AI_ACTIVITY_FOOTNOTE}</SettingsNote>
    </MovingRows>
  );
}
