import type { Dispatcher } from 'undici';
import send from 'undici/lib/api/api-request.js';

// The whole package would be more than the rest of the program, in memory and to load.
export { default as Agent } from 'undici/lib/dispatcher/agent.js';
export { FormData } from 'undici/lib/web/fetch/formdata.js';

export interface HttpRequest extends Pick<Dispatcher.RequestOptions, 'headers' | 'body' | 'signal'> {
  method?: Dispatcher.HttpMethod;
  dispatcher: Dispatcher;
}

export function request(
  address: string,
  { method = 'GET', dispatcher, ...options }: HttpRequest,
): Promise<Dispatcher.ResponseData> {
  const { origin, pathname, search } = new URL(address);
  return send.call(dispatcher, { ...options, method, origin, path: pathname + search });
}
