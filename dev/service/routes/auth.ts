/*
 * Turns account requests into single calls on the accounts service and shapes the answers. Signup,
 * login and Google sign-in return the same bearer token fields, while the two reset routes return
 * a bare ok and hand out no token. Signup and Google sign-in also pass on the device header, which
 * is undefined when the client sends none; login does not use it.
 */
import type { Service } from '../context';
import { jsonBody, optionalText, textField } from '../input';

export function authRoutes({ app, accounts }: Service) {
  app.post('/auth/signup', async (c) => {
    const fields = jsonBody(c);
    const device = c.req.header('x-murvo-device');
    const { account, token } = await accounts.signup(textField(fields, 'email'), textField(fields, 'password'), device);
    return c.json({ access_token: token, token_type: 'bearer', email: account.email }, 201);
  });

  app.post('/auth/login', async (c) => {
    const fields = jsonBody(c);
    const { account, token } = await accounts.login(textField(fields, 'email'), textField(fields, 'password'));
    return c.json({ access_token: token, token_type: 'bearer', email: account.email });
  });

  // The same answer for a known and an unknown address, so that nobody can ask who has an account.
  app.post('/auth/request-reset', (c) => {
    accounts.requestReset(textField(jsonBody(c), 'email'));
    return c.json({ ok: true });
  });

  app.post('/auth/reset-code', async (c) => {
    const fields = jsonBody(c);
    await accounts.resetWithCode(
      textField(fields, 'email'),
      textField(fields, 'code'),
      textField(fields, 'new_password'),
    );
    return c.json({ ok: true });
  });

  app.post('/auth/google/desktop', (c) => {
    const fields = jsonBody(c);
    // Called for its check alone, before the code is used; the value itself is not passed on to
    // the accounts service.
    textField(fields, 'redirect_uri');
    const { account, token } = accounts.google({
      code: textField(fields, 'code'),
      verifier: textField(fields, 'code_verifier'),
      merge: optionalText(fields, 'merge'),
      device: c.req.header('x-murvo-device'),
    });
    return c.json({ access_token: token, token_type: 'bearer', email: account.email });
  });
}
