import { openFile, saveFile } from '../../platform/handOver';
import { log } from '../../platform/log';
import { exportName, type SaveOutcome, viewType } from '../../vocabulary/files/handingOn';

/** Has another app show the file, or the browser; false when there is none, or nothing that could. */
export function showFile(file: Blob | null, name: string, mime: string): boolean {
  if (!file) return false;
  try {
    openFile(file, exportName(name, mime), viewType(name, mime));
    return true;
  } catch (error) {
    log.warn('[file] nothing could open that file', error);
    return false;
  }
}

/** Puts a copy where the person keeps such files; null stands for one that isn't here any more. */
export function saveToDevice(file: Blob | null, name: string, mime: string): SaveOutcome {
  if (!file) return 'unavailable';
  try {
    saveFile(file, exportName(name, mime));
    return 'saved';
  } catch (error) {
    log.warn('[save] could not save the file', error);
    return 'failed';
  }
}
