import { type ReactNode, useState } from 'react';
import { View } from 'react-native';
import type { AiToken, PlaceTarget } from '../../../gateway/ai/records';
import type { AiApi } from '../../../gateway/ai/sync';
import { type AiPlaceChoice, aiPlaceKey } from '../../../gateway/ai/views';
import {
  AI_ASK_FIRST_HINT,
  AI_ASK_FIRST_LABEL,
  AI_CAP,
  AI_CAP_ROWS,
  AI_PLACE_NOT_ALLOWED,
  AI_PLACES_EMPTY,
  AI_PLACES_HINT,
  AI_PLACES_LABEL,
  AI_WHO_LABEL,
  type AiCapRow,
} from '../../../vocabulary/aiTexts';
import { MAX_AI_SCOPE_TARGETS } from '../../../vocabulary/limits';
import type { Friend } from '../../../vocabulary/people/people';
import { SettingsAction } from '../../controls/settings/SettingsAction';
import { SettingsNote } from '../../controls/settings/SettingsNote';
import { SettingsSection } from '../../controls/settings/SettingsSection';
import { SettingsValue } from '../../controls/settings/SettingsValue';
import { createStyles } from '../../createStyles';
import { NewlyShown } from '../../overlays/NewlyShown';
import { Text } from '../../Text';
import { colors, space, typeScale } from '../../theme';
import { SettingsScreen } from '../SettingsScreen';
import { AiActivityRows } from './AiActivityRows';
import { AiPeoplePicker } from './AiPeoplePicker';
import { LimitToggle } from './LimitToggle';
import { aiWhoSummary, expiryText, type TokenLimits, useRevocation, useTokenLimits } from './tokenLimits';

interface AiTokenSettingsPanelProps {
  readonly ai: AiApi;
  readonly token: AiToken;
  readonly friends: readonly Friend[];
  readonly places: readonly AiPlaceChoice[];
  readonly connected: boolean;
  readonly now: number;
  readonly onRevoke: () => void;
}

/** What one token may see and do, whom it may write to, where it may post, and what it did. */
export function AiTokenSettingsPanel(props: AiTokenSettingsPanelProps) {
  const { ai, token, friends, places, connected, now, onRevoke } = props;
  const limits = useTokenLimits(ai, token);
  const revocation = useRevocation(ai, token.id, connected);
  const [isPicking, setIsPicking] = useState(false);
  return (
    // Changing these rights, here or on another device, adds or removes rows and moves the others. Early presses are
    // refused then, as they would hit the wrong row.
    <NewlyShown question={limits.listed.caps & (AI_CAP.SEND_DM | AI_CAP.POST)}>
      <SettingsSection title="What it can see">
        {AI_CAP_ROWS.filter(({ group }) => group === 'see').map((row) => (
          <CapToggle key={row.cap} row={row} limits={limits} />
        ))}
      </SettingsSection>
      <SettingsSection title="What it can do">
        {AI_CAP_ROWS.filter(({ group }) => group === 'do').map((row) => (
          <CapToggle key={row.cap} row={row} limits={limits}>
            {row.cap === 'SEND_DM' && (
              <SettingsAction
                chevron
                label={AI_WHO_LABEL}
                hint={aiWhoSummary(limits.listed.recipients)}
                onPress={() => setIsPicking(true)}
              />
            )}
            {row.cap === 'POST' && <Places limits={limits} places={places} />}
          </CapToggle>
        ))}
        <LimitToggle
          limits={limits}
          label={AI_ASK_FIRST_LABEL}
          hint={AI_ASK_FIRST_HINT}
          isOn={({ askFirst }) => askFirst}
          turn={(_, askFirst) => ({ askFirst })}
        />
        <SettingsValue label="Expires" value={expiryText(token, now) ?? 'Never'} />
      </SettingsSection>
      <SettingsSection title="What it did">
        <AiActivityRows
          entries={ai.aiActivity?.filter(({ tokenId }) => tokenId === token.id) ?? null}
          now={now}
          connected={connected}
          onDelete={(entryId) => ai.deleteAiActivity({ entryId })}
          onClear={() => ai.deleteAiActivity({ tokenId: token.id })}
        />
      </SettingsSection>
      <SettingsSection>
        <SettingsAction
          tone="danger"
          label={`Revoke “${token.name}”`}
          hint={revocation ?? ''}
          busy={revocation !== null}
          onPress={onRevoke}
        />
      </SettingsSection>
      {isPicking && (
        <SettingsScreen title={AI_WHO_LABEL} onClose={() => setIsPicking(false)}>
          <AiPeoplePicker limits={limits} friends={friends} />
        </SettingsScreen>
      )}
    </NewlyShown>
  );
}

interface CapToggleProps {
  readonly row: AiCapRow;
  readonly limits: TokenLimits;
  /** Further choices, shown while the right is on. */
  readonly children?: ReactNode;
}

function CapToggle({ row: { cap, label, hint }, limits, children }: CapToggleProps) {
  const bit = AI_CAP[cap];
  const isOn = ({ caps }: { readonly caps: number }) => (caps & bit) !== 0;
  return (
    <>
      <LimitToggle
        limits={limits}
        label={label}
        hint={hint}
        isOn={isOn}
        turn={({ caps }, on) => ({ caps: on ? caps | bit : caps & ~bit })}
      />
      {isOn(limits.listed) && children}
    </>
  );
}

function Places({
  limits,
  places,
}: Pick<AiTokenSettingsPanelProps, 'places'> & { readonly limits: TokenLimits }) {
  const { listed, wanted } = limits;
  const isFull = Math.max(listed.places.length, wanted.places.length) >= MAX_AI_SCOPE_TARGETS;
  return (
    <View style={styles.places}>
      <Text role="heading" style={styles.heading}>
        {AI_PLACES_LABEL}
      </Text>
      <SettingsNote>{AI_PLACES_HINT}</SettingsNote>
      {places.length === 0 && <SettingsNote>{AI_PLACES_EMPTY}</SettingsNote>}
      {places.map(({ ref, name, allowsAi }) => {
        const key = aiPlaceKey(ref);
        const isIt = (place: PlaceTarget) => aiPlaceKey(place) === key;
        return (
          <LimitToggle
            key={key}
            limits={limits}
            label={name}
            hint={allowsAi ? '' : AI_PLACE_NOT_ALLOWED}
            disabled={isFull && !listed.places.some(isIt)}
            isOn={({ places: picked }) => picked.some(isIt)}
            turn={({ places: picked }, on) => {
              const others = picked.filter((place) => !isIt(place));
              return { places: on ? [...others, ref] : others };
            }}
          />
        );
      })}
    </View>
  );
}

const styles = createStyles({
  places: { paddingLeft: space.lg },
  heading: {
    color: colors.textDim,
    fontSize: typeScale.meta,
    fontWeight: '700',
    paddingHorizontal: space.lg,
    paddingTop: space.sm,
  },
});
