/*
 * Lets another process steer the running service over HTTP: read what was recorded, queue scripts
 * and put an account into a chosen state. The check of host and origin is registered first, so it
 * runs ahead of the routes. All of them work on the same control, accounts and mailbox objects
 * that were passed in. Apart from the one for scripts, the POST routes are built from a table that
 * pairs the last part of a path with its work.
 */
import type { Hono } from 'hono';
import type { Accounts } from './accounts';
import type { Env } from './context';
import type { Control, Script } from './control';
import { addSamples } from './data/samples';
import { type Fields, isRecord, optionalText, Refusal, textField } from './input';
import type { Mailbox } from './mailbox';
import { type Account, newId } from './state';

interface Controlled {
  control: Control;
  accounts: Accounts;
  mailbox: Mailbox;
}

/** Brings every list of the account to its limit, so that one more is refused. */
export function fillUp(account: Account) {
  // Fills in place and numbers on from the present length: a list of 3 personas gets "Person 4" to
  // "Person 20", and a full one stays as it is.
  const fill = <T>(list: T[], limit: number, make: (at: number) => T) => {
    while (list.length < limit) list.push(make(list.length + 1));
  };
  fill(account.dictionary, 200, (at) => `Word ${at}`);
  fill(account.personas, 20, (at) => ({ id: newId(), name: `Person ${at}`, note: '' }));
  fill(account.roles, 20, (at) => ({ id: newId(), name: `Role ${at}`, note: '', preset: '' }));
}

function readScript(value: unknown): Script {
  if (!isRecord(value) || typeof value.path !== 'string') throw new Refusal(422, 'A script needs a path.');
  // Only `path` is checked; the other fields pass as sent. Naming it again gives the result the
  // type narrowed above.
  return { ...value, path: value.path };
}

/** The control interface for another process on this computer. */
export function controlRoutes(app: Hono<Env>, { control, accounts, mailbox }: Controlled) {
  app.use('/control/*', async (c, next) => {
    // A web page could reach this port too: under a name of its own, or with an origin.
    const host = (c.req.header('host') ?? '').replace(/:\d+$/, '');
    // A missing header leaves an empty host, which is not in the list and gets 404 too.
    if (!['127.0.0.1', 'localhost'].includes(host) || c.req.header('origin')) return c.notFound();
    await next();
  });

  app.get('/control/requests', (c) => {
    const path = c.req.query('path');
    // Without a path the method is ignored and the whole record is sent.
    return c.json({ requests: path ? control.find(path, c.req.query('method')) : control.requests });
  });
  app.get('/control/mails', (c) => c.json({ mails: mailbox.mails }));

  function accountOf(fields: Fields) {
    const account = accounts.byEmail(textField(fields, 'email'));
    if (!account) throw new Refusal(404, 'This account is unknown.');
    return account;
  }

  // Each key becomes a path in the loop below. What an action returns is neither awaited nor sent.
  const actions: Record<string, (fields: Fields) => unknown> = {
    // Drops scripts and recorded requests; the numbering of requests runs on.
    reset: () => control.reset(),
    'renew-next': () => accounts.renewNextAnswer(),
    'expire-tokens': (fields) => accounts.expire(accountOf(fields)),
    fill: (fields) => fillUp(accountOf(fields)),
    samples: (fields) => addSamples(accountOf(fields)),
    'google-code': (fields) =>
      accounts.googleCodes.set(textField(fields, 'code'), {
        email: textField(fields, 'email'),
        challenge: optionalText(fields, 'challenge'),
      }),
  };

  app.post('/control/script', async (c) => {
    const body: unknown = await c.req.json();
    // Every entry is read before the first is queued, so one bad script in a list means none is
    // added.
    control.script(...(Array.isArray(body) ? body : [body]).map(readScript));
    return c.json({ ok: true });
  });

  for (const [name, act] of Object.entries(actions)) {
    app.post(`/control/${name}`, async (c) => {
      // A missing or broken body counts as empty, so `reset` can be called without one.
      const body: unknown = await c.req.json().catch(() => ({}));
      act(isRecord(body) ? body : {});
      return c.json({ ok: true });
    });
  }
}
