import { log } from '../../platform/log';
import { type OpenOutcome, openFile, saveFile } from '../../platform/storage/saveAndShare';
import { exportName, type SaveOutcome, viewType } from '../../vocabulary/files/handingOn';

/** Opens or saves the file, as is safe; null when there is no file, or nothing that can show it. */
export function showFile(file: Blob | null, name: string, mime: string): OpenOutcome | null {
  if (!file) return null;
  try {
    return openFile(file, exportName(name, mime), viewType(name, mime));
  } catch (error) {
    log.warn('[file] nothing could open that file', error);
    return null;
  }
}

/** Saves a copy where the person keeps such files; `file` is null when it isn't on this device any more. */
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
