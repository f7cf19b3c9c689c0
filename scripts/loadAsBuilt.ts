import { runnerImport } from 'vite';

/** Imports a module of the app into a script as the build would. Some modules load in no other way. */
export const loadAsBuilt = async <T>(path: string): Promise<T> => (await runnerImport<T>(path)).module;
