import { useEffect, useRef, useState } from 'react';
import type { AiAskResult } from '../../../gateway/ai/records';
import type { AiApi } from '../../../gateway/ai/sync';
import { aiReachCompare, aiReachRowView } from '../../../gateway/ai/views';
import { announce } from '../../../platform/screen/announce';
import {
  AI_ASK_LABEL,
  AI_REACH_EMPTY,
  AI_REACH_HINT,
  aiAskLabelFor,
  aiReachStatusText,
  aiReachTone,
} from '../../../vocabulary/aiTexts';
import type { Friend } from '../../../vocabulary/people/people';
import { SettingsItemRow } from '../../controls/settings/SettingsItemRow';
import { SettingsNote } from '../../controls/settings/SettingsNote';
import { SettingsValue } from '../../controls/settings/SettingsValue';

interface ReachRow {
  readonly userId: string;
  readonly name: string;
  readonly status: string;
}

function reachRows(reach: NonNullable<AiApi['aiReach']>, friends: readonly Friend[]): readonly ReachRow[] {
  const names = new Map(friends.map(({ userId, displayName }) => [userId, displayName]));
  return reach
    .flatMap(({ userId, status }) => {
      const name = names.get(userId);
      return name === undefined ? [] : [{ userId, name, status }];
    })
    .sort(aiReachCompare);
}

/**
 * Keeps the rows in the order of their first appearance, new ones last: a row that moves under the finger would have
 * the wrong friend asked.
 */
function useSteadyOrder(rows: readonly ReachRow[]): readonly ReachRow[] {
  const [order, setOrder] = useState<readonly string[]>([]);
  const added = rows.filter(({ userId }) => !order.includes(userId)).map(({ userId }) => userId);
  const places = added.length > 0 ? [...order, ...added] : order;
  if (places !== order) setOrder(places);
  return [...rows].sort((a, b) => places.indexOf(a.userId) - places.indexOf(b.userId));
}

/** Announces each answer to screen readers once. */
function useSpokenAnswers(results: AiApi['aiAskResults']): void {
  const spoken = useRef(new WeakSet<AiAskResult>());
  useEffect(() => {
    for (const result of results.values()) {
      if (spoken.current.has(result)) continue;
      spoken.current.add(result);
      if (result.message) announce(result.message);
    }
  }, [results]);
}

interface AiReachRowsProps {
  readonly ai: AiApi;
  readonly friends: readonly Friend[];
}

/** Which friends the person's own AI can write to, and a way to ask the others ahead of time. */
export function AiReachRows({ ai, friends }: AiReachRowsProps) {
  const { aiReach, aiAskResults, aiAsking, askAiFriend } = ai;
  const rows = useSteadyOrder(reachRows(aiReach ?? [], friends));
  useSpokenAnswers(aiAskResults);
  return (
    <>
      <SettingsNote>{AI_REACH_HINT}</SettingsNote>
      {rows.length === 0 && <SettingsNote>{aiReach ? AI_REACH_EMPTY : 'Loading…'}</SettingsNote>}
      {rows.map(({ userId, name, status }) => {
        const { text, canAsk } = aiReachRowView(status, aiAskResults.get(userId));
        if (canAsk) {
          return (
            <SettingsItemRow
              key={userId}
              title={name}
              sub={text}
              action={{
                label: AI_ASK_LABEL,
                accessibilityLabel: aiAskLabelFor(name),
                busy: aiAsking.has(userId),
                onPress: () => askAiFriend(userId),
              }}
            />
          );
        }
        return status === 'ask' ? (
          <SettingsValue key={userId} label={name} hint={text} value="" />
        ) : (
          <SettingsValue
            key={userId}
            label={name}
            value={aiReachStatusText(status)}
            valueTone={aiReachTone(status)}
          />
        );
      })}
    </>
  );
}
