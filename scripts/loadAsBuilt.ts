import { runnerImport } from 'vite';

/** A module of the app as the build makes it, for scripts: some of them load in no other way. */
export const loadAsBuilt = async <T>(path: string): Promise<T> => (await runnerImport<T>(path)).module;
