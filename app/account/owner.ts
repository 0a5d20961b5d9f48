import { createHash } from 'node:crypto';

/** Tells accounts apart on disk without naming them. None while nobody is signed in. */
export const ownerOf = (email: string | null): string | null =>
  email === null ? null : createHash('sha256').update(email.trim().toLowerCase()).digest('hex');
