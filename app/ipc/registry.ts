import type { Logger } from '../core/logger';
import type { OneWayHandlers, RequestHandlers } from '../shared/channels';
import type { PageMessages } from '../shell/contract';

/** `calls-reply-test` exists only in a test set-up with a made-up microphone. */
type Optional = 'calls-reply-test';

export type MainRequests = Omit<RequestHandlers, Optional> & Partial<Pick<RequestHandlers, Optional>>;

interface Handlers {
  requests: object;
  oneWays?: object;
}

type Handler = (payload: unknown) => unknown;

// Own members only: "constructor" is no channel.
const find = (handlers: object | undefined, channel: string): Handler | undefined =>
  handlers && Object.hasOwn(handlers, channel) ? (handlers as Record<string, Handler>)[channel] : undefined;

function messagesFor({ requests, oneWays }: Handlers, logger: Pick<Logger, 'warn'>): PageMessages {
  return {
    request(channel, payload) {
      const handler = find(requests, channel);
      if (!handler) throw new Error(`no handler for ${channel}`);
      return handler(payload);
    },
    send(channel, payload) {
      try {
        find(oneWays, channel)?.(payload);
      } catch (failure) {
        // Nobody waits for it on the other side.
        logger.warn(`${channel} failed: ${failure instanceof Error ? failure.message : String(failure)}`);
      }
    },
  };
}

/** The main window's channels. */
export const mainMessages = (
  requests: MainRequests,
  oneWays: OneWayHandlers,
  logger: Pick<Logger, 'warn'>,
): PageMessages => messagesFor({ requests, oneWays }, logger);

/** The pill has one channel; its verbs are told apart behind it. */
export const pillMessages = (hudCall: Handler, logger: Pick<Logger, 'warn'>): PageMessages =>
  messagesFor({ requests: { 'hud-call': hudCall } }, logger);
