// The views and sheets of the shell that somebody has to open first.
export { Profile, Sheets } from '../ShellSheets';
export { ChannelView } from './ChannelView';
export { DmView } from './DmView';
export { FriendsView } from './FriendsView';
export { GroupView } from './GroupView';
export { HomeView } from './HomeView';
export { SearchView } from './SearchView';
