import type { HttpBindings } from '@hono/node-server';
import type { Hono } from 'hono';
import type { Accounts } from './accounts';
import type { Blobs } from './blobs';
import type { Ear } from './hearing';
import type { AnswerOnce } from './lost-answers';
import type { Account } from './state';

export type Env = {
  Bindings: HttpBindings;
  Variables: {
    body: Buffer;
    form: FormData | undefined;
    /** Set behind the sign-in check, so on every path below /v1. */
    account: Account;
  };
};

/** What the handlers of every topic get. */
export interface Service {
  app: Hono<Env>;
  accounts: Accounts;
  ear: Ear;
  blobs: Blobs;
  /** To be called after every change of what an account holds. */
  changed(): void;
  answerOnce: AnswerOnce;
}
