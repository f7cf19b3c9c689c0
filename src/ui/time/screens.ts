// The screens that are loaded when somebody first opens a company's time.
export { ApprovalsScreen } from './approvals/ApprovalsScreen';
export { MyTimeScreen } from './MyTimeScreen';
