import type { Dialogs } from '../../platform/screen/dialogs';
import type * as phoneRinger from '../callNotify';

/** Asks once, as soon as the app is in use, to let calls ring over the lock screen. */
export function createFullScreenPrompt(
  ringer: Pick<typeof phoneRinger, 'canUseFullScreenIntent' | 'openFullScreenIntentSettings'>,
  dialogs: Pick<Dialogs, 'alert'>,
) {
  let asked = false;
  return (): void => {
    if (asked || ringer.canUseFullScreenIntent()) return;
    asked = true;
    dialogs.alert(
      'Let calls ring full-screen',
      'To show incoming calls over your lock screen, allow full-screen notifications for Rozerivu.',
      [
        { text: 'Not now', style: 'cancel' },
        { text: 'Open settings', onPress: ringer.openFullScreenIntentSettings },
      ],
      { cancelable: true },
    );
  };
}
