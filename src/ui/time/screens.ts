// What the app loads once somebody opens a company's time.
export { ApprovalsScreen } from './approvals/ApprovalsScreen';
export { MyTimeScreen } from './MyTimeScreen';
