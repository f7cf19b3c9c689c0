/** The web app of the Firebase project by which the server reaches phones. */
interface PushProject {
  /** The project's public key for web pushes. */
  readonly vapidKey: string;
  readonly [setting: string]: string;
}

// Only a build has a service worker that takes push messages.
const setting = import.meta.env?.PROD ? (import.meta.env.VITE_PUSH_PROJECT as string | undefined) : undefined;

/** Null where the build names none: then the app does without push messages. */
export const pushProject: PushProject | null = setting ? JSON.parse(setting) : null;
