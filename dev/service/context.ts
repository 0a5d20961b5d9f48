import type { HttpBindings } from '@hono/node-server';
import type { Hono } from 'hono';
import type { Accounts } from './accounts';
import type { Ear } from './hearing';
import type { Mailbox } from './mailbox';
import type { Account } from './state';

export type Env = {
  Bindings: HttpBindings;
  Variables: {
    body: Buffer;
    /** Set behind the sign-in check, so on every path below /v1. */
    account: Account;
  };
};

/** What the handlers of every topic get. */
export interface Service {
  app: Hono<Env>;
  accounts: Accounts;
  ear: Ear;
  mailbox: Mailbox;
  changed(): void;
  log(line: string): void;
}
