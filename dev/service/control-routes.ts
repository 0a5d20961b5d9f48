import type { Hono } from 'hono';
import type { Accounts } from './accounts';
import type { Env } from './context';
import type { Control, Script } from './control';
import type { Mailbox } from './mailbox';

interface Controlled {
  control: Control;
  accounts: Accounts;
  mailbox: Mailbox;
}

/** The control interface for another process on this computer. */
export function controlRoutes(app: Hono<Env>, { control, accounts, mailbox }: Controlled) {
  app.use('/control/*', async (c, next) => {
    // A web page could reach this port too: under a name of its own, or with an origin.
    const host = (c.req.header('host') ?? '').replace(/:\d+$/, '');
    if (!['127.0.0.1', 'localhost'].includes(host) || c.req.header('origin')) return c.notFound();
    await next();
  });

  app.post('/control/script', async (c) => {
    const scripts: Script | Script[] = await c.req.json();
    control.script(...[scripts].flat());
    return c.json({ ok: true });
  });
  app.get('/control/requests', (c) => {
    const path = c.req.query('path');
    return c.json({ requests: path ? control.find(path, c.req.query('method')) : control.requests });
  });
  app.get('/control/mails', (c) => c.json({ mails: mailbox.mails }));
  app.post('/control/reset', (c) => {
    control.reset();
    return c.json({ ok: true });
  });
  app.post('/control/expire-tokens', async (c) => {
    const { email }: { email?: string } = await c.req.json();
    const account = accounts.byEmail(email ?? '');
    if (!account) return c.notFound();
    accounts.expire(account);
    return c.json({ ok: true });
  });
  app.post('/control/renew-next', (c) => {
    accounts.renewNextAnswer();
    return c.json({ ok: true });
  });
}
