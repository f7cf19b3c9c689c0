import { useEffect, useRef } from 'react';
import { View } from 'react-native';
import { bringIntoView } from '../../../platform/input/focus';
import { SettingsNote } from '../../controls/settings/SettingsNote';
import type { SecretMessage } from '../useSecretAct';

/** Shows the outcome of the last action and scrolls to it: the button that was pressed may be far away on the page. */
export function Outcome({ message }: { readonly message: SecretMessage | null }) {
  const line = useRef<View>(null);
  useEffect(() => {
    if (message && !message.isLate) bringIntoView(line.current);
  }, [message]);
  return (
    <View ref={line} aria-live="polite">
      {message && <SettingsNote tone={message.tone}>{message.text}</SettingsNote>}
    </View>
  );
}
