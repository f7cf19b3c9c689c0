import { deviceSession } from '../account/session/deviceSession';
import { soleWindow } from '../platform/startup/soleWindow';
import { useStore } from '../state/hooks/useStore';
import { Waiting } from '../ui/controls/LazyScreen';
import { App } from './App';
import { InCallElsewhere, OpenElsewhere } from './gates/OpenElsewhere';
import { thisPhone } from './thisPhone';

/** The app runs in one window at a time; any other says where it is open. */
export function Root() {
  const standing = useStore(soleWindow);
  if (standing === 'live') return <App session={deviceSession} phone={thisPhone} />;
  if (standing === 'waiting') return <Waiting />;
  return standing === 'elsewhere' ? <OpenElsewhere /> : <InCallElsewhere />;
}
