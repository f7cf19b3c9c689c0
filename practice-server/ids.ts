import { randomBytes, randomUUID } from 'node:crypto';

export const newId = (): string => randomUUID().replaceAll('-', '').slice(0, 20);
export const newToken = (): string => randomBytes(24).toString('base64url');
