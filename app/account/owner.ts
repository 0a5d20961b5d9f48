import { createHash } from 'node:crypto';
import { DEFAULT_API_BASE_URL } from '../core/constants';

/** Tells accounts apart on disk without naming them. The same address at another service is another account. */
export function ownerOf(email: string | null, service: string): string {
  const address = (email ?? '').trim().toLowerCase();
  // Files of older versions know the address alone.
  const account = service === DEFAULT_API_BASE_URL ? address : `${address} ${service}`;
  return createHash('sha256').update(account).digest('hex');
}
