/*
 * Lets a person see, rename, delete, export and import their own account. Exports carry a format
 * name and version, which an import checks before it reads the contents. The voice passport takes
 * the same path through readBelongings and bring, but with corrections and dictionary alone.
 */
import type { Service } from '../context';
import { jsonBody, textField } from '../input';
import type { Account } from '../state';
import { belongingsOf, bring, checkFormat, readBelongings } from '../transfer';

const NAME = 80;
const VERSION = 1;
const ACCOUNT_FORMAT = 'murvo-account';
const PASSPORT_FORMAT = 'murvo-voice-passport';

/**
 * Fields are picked by name, so a new one on the account stays out of these answers until it is
 * added here.
 */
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

const stamp = (format: string) => ({ format, schema_version: VERSION, exported_at: new Date().toISOString() });

export function accountRoutes({ app, accounts, blobs, changed }: Service) {
  app.get('/v1/account', (c) => c.json(shown(c.get('account'))));

  app.patch('/v1/account/profile', (c) => {
    const account = c.get('account');
    const fields = jsonBody(c);
    // A request without a name leaves the old one. The limit applies before trimming, so 80
    // letters and a space are refused.
    if ('name' in fields) account.name = textField(fields, 'name', NAME).trim();
    changed();
    return c.json(shown(account));
  });

  app.delete('/v1/account', async (c) => {
    const account = c.get('account');
    accounts.remove(account);
    // Voice clips are stored under 'voice-' and the history id, attachments under the bare support
    // id.
    const clips = account.history.filter(({ voice }) => voice).map(({ id }) => `voice-${id}`);
    const files = account.support.filter(({ attachment_url }) => attachment_url).map(({ id }) => id);
    // `remove` is passed bare, so it has to work without its object and ignore the index and array
    // that map adds.
    await Promise.all([...clips, ...files].map(blobs.remove));
    return c.body(null, 204);
  });

  app.get('/v1/account/export', (c) => {
    const account = c.get('account');
    return c.json({ ...stamp(ACCOUNT_FORMAT), account: shown(account), ...belongingsOf(account) });
  });

  app.post('/v1/account/import', (c) => {
    const fields = jsonBody(c);
    checkFormat(fields, ACCOUNT_FORMAT, VERSION);
    // The belongings are read completely before bring starts, so a refusal while reading leaves
    // the account as it was.
    const counts = bring(c.get('account'), readBelongings(fields));
    changed();
    return c.json(counts);
  });

  app.get('/v1/voice-passport', (c) => {
    const { corrections, dictionary } = c.get('account');
    return c.json({ ...stamp(PASSPORT_FORMAT), corrections, dictionary });
  });

  app.post('/v1/voice-passport/import', (c) => {
    const fields = jsonBody(c);
    checkFormat(fields, PASSPORT_FORMAT, VERSION);
    const { corrections, dictionary } = readBelongings(fields);
    // Empty lists fill the rest, so notes or history in a passport file are not brought in.
    const nothing = { history: [], notes: [], personas: [], roles: [] };
    const counts = bring(c.get('account'), { ...nothing, corrections, dictionary });
    changed();
    return c.json({
      corrections_imported: counts.edits_imported,
      dictionary_terms_added: counts.dictionary_terms_added,
    });
  });
}
