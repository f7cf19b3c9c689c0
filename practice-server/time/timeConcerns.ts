import type { Concern } from '../concern';
import { absences } from './absences';
import { hours } from './hours';
import { leave } from './leave';
import { sickness } from './sickness';
import { reminders } from './timeNotices';
import { workPlaces } from './workPlaces';

export const timeConcerns: readonly Concern[] = [hours, leave, sickness, absences, workPlaces, reminders];
