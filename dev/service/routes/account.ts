import type { Service } from '../context';
import { invalid, jsonBody, textField } from '../input';
import type { Account } from '../state';

const shown = (account: Account) => ({
  id: account.id,
  email: account.email,
  email_verified: account.email_verified,
  name: account.name,
  anonymous: account.email === null,
  preferences: account.preferences,
  default_output_language: account.default_output_language,
  created_at: account.created_at,
});

export function accountRoutes({ app, accounts, changed }: Service) {
  app.get('/v1/account', (c) => c.json(shown(c.get('account'))));

  app.patch('/v1/account/profile', (c) => {
    const account = c.get('account');
    const fields = jsonBody(c);
    if ('name' in fields) {
      const name = textField(fields, 'name').trim();
      if (name.length > 80) throw invalid('name', 'must have at most 80 characters');
      account.name = name;
      changed();
    }
    return c.json(shown(account));
  });

  app.delete('/v1/account', (c) => {
    accounts.remove(c.get('account'));
    return c.body(null, 204);
  });
}
