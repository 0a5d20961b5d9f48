import { reasonOf } from '../core/errors';
import { isRecord } from '../core/records';
import { ApiError, statusOf } from '../service/answers';
import { textOf } from './events';

/** What the service calls the reason. */
export function errorCode(failure: unknown): string {
  const body = failure instanceof ApiError && isRecord(failure.body) ? failure.body : {};
  return textOf(body.error) || (isRecord(body.detail) ? textOf(body.detail.error) : '');
}

/** The service itself has not answered. */
export const isOffline = (failure: unknown): boolean => !(failure instanceof ApiError && failure.fromService);

/** The service has no agents. */
export const isUnavailable = (failure: unknown): boolean => statusOf(failure) === 503 && !isOffline(failure);

export const statusOrReason = (failure: unknown): string =>
  statusOf(failure) > 0 ? `HTTP ${statusOf(failure)}` : reasonOf(failure);
