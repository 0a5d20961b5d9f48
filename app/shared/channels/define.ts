/** Audio and other bytes as they cross from a page: any buffer or view; they arrive in the main process as `Uint8Array`. */
export type Bytes = ArrayBuffer | Uint8Array | Float32Array;

declare const answered: unique symbol;

/** Carries a reply's type and nothing else. */
export interface Answers<Reply> {
  readonly [answered]?: Reply;
}

export const answers = <Reply>(): Answers<Reply> => ({});

export interface RequestMethod<Channel extends string, Args extends unknown[], Payload, Reply> {
  readonly kind: 'request';
  readonly channel: Channel;
  readonly build: (...args: Args) => Payload;
  readonly reply: Answers<Reply>;
}

export interface OneWayMethod<Channel extends string, Args extends unknown[], Payload> {
  readonly kind: 'one-way';
  readonly channel: Channel;
  readonly build: (...args: Args) => Payload;
}

/** A method of the page's bridge: its channel, how its arguments become the payload, and what comes back. */
export const request = <const Channel extends string, Args extends unknown[], Payload, Reply>(
  channel: Channel,
  build: (...args: Args) => Payload,
  reply: Answers<Reply>,
): RequestMethod<Channel, Args, Payload, Reply> => ({ kind: 'request', channel, build, reply });

export const oneWay = <const Channel extends string, Args extends unknown[], Payload>(
  channel: Channel,
  build: (...args: Args) => Payload,
): OneWayMethod<Channel, Args, Payload> => ({ kind: 'one-way', channel, build });

export interface PushMethod<Push extends string, Args extends unknown[]> {
  readonly push: Push;
  /** What the callbacks get of the payload, which comes from the main process and is trusted. */
  readonly read: (payload: never) => Args;
}

export const push = <const Push extends string, Payload, Args extends unknown[]>(
  name: Push,
  read: (payload: Payload) => Args,
): PushMethod<Push, Args> & { readonly read: (payload: Payload) => Args } => ({ push: name, read });

/** What a handler may rely on of a page's payload: the names of its fields, and nothing about their values. */
export type Untrusted<Payload> = Payload extends object ? { readonly [Field in keyof Payload]?: unknown } : unknown;

/** The common failure: `status` is the service's, 401 when signed out, 0 when no answer came. */
export interface Refusal {
  ok: false;
  status: number;
  message?: string;
}

/** A reply that carries its data as fields; a failure carries the same fields, empty. */
export type Reply<Data extends object = object> = ({ ok: true } & Data) | (Refusal & Data);

/** A reply that carries the service's answer under `body`; a failure carries `Empty` in its place. */
export type BodyReply<Body, Empty extends object = object> = { ok: true; body: Body } | (Refusal & Empty);

/** A reply whose failure has no data, but may name a reason of its own: the dialog was closed, the file was no good. */
export type Outcome<Data extends object = object, Reasons extends object = object> =
  ({ ok: true } & Data) | ({ ok: false; status?: number; message?: string } & Partial<Reasons>);
