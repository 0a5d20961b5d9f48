/*
 * Fills an existing account with invented settings, dictations and notes. Each row of the table
 * gets a time counted back from now, goes through punctuate and write, and is stored by keep,
 * whose id then links the entry to its application. The account is changed in place. A second run
 * replaces the settings but adds the dictations and notes again, and counts the words twice.
 */
import type { Accounts } from '../accounts';
import { keep } from '../journal';
import { cardFrom } from '../routes/persona';
import { type Account, newId } from '../state';
import { punctuate, write } from '../writing';

/** Days ago, hour, tone, application, and what was said. */
const SAID: [number, number, string, string, string][] = [
  [0, 9, 'none', 'Slack', 'good morning\nthe build is green again and i have merged the last pull request'],
  [
    0,
    10,
    'formal',
    'Thunderbird',
    "thank you for your letter\nwe can't deliver before friday but i will send a plan today",
  ],
  [0, 11, 'none', 'VS Code', 'this function reads the whole file at once because the parser needs its end first'],
  [1, 9, 'casual', 'Telegram', 'are you coming to lunch\ni am at the corner already'],
  [1, 14, 'none', 'LibreOffice', 'the second chapter should begin with the storm and not with the harbour'],
  [2, 16, 'concise', 'Slack', 'i think we should just move the meeting to ten because half of the team is really late'],
  [3, 10, 'formal', 'Thunderbird', 'please find the invoice attached\nit is due at the end of the month'],
  [3, 19, 'warm', 'Telegram', 'thank you for yesterday\nit was a lovely evening'],
  [5, 11, 'none', 'Obsidian', 'ideas for the garden\nmove the roses and plant a second apple tree by the fence'],
  [6, 15, 'none', 'Slack', 'the tests fail on the second run only so something must be left behind by the first'],
  [8, 9, 'none', 'Terminal', 'fix the timer that kept the program awake'],
  [9, 13, 'firm', 'Thunderbird', 'maybe we could possibly get the refund this week'],
  [12, 10, 'none', 'LibreOffice', 'in the end nobody remembered who had left the window open'],
  [20, 17, 'casual', 'Telegram', 'where did you put the keys\ni have looked everywhere'],
];

const APPS: Record<string, [colour: string, letter: string]> = {
  Slack: ['#611F69', 'S'],
  Thunderbird: ['#0A84FF', 'T'],
  'VS Code': ['#0078D4', 'V'],
  Telegram: ['#2AABEE', 'T'],
  LibreOffice: ['#18A303', 'L'],
  Obsidian: ['#7C3AED', 'O'],
  Terminal: ['#3C4148', '>'],
};

/** Three weeks of a person's use, for pictures and for trying the screens. */
export function addSamples(account: Account) {
  // Set before the loop, because the manner of each dictation below takes this dictionary.
  account.dictionary = ['Murvo', 'DevOps', 'Lily'];
  account.about = 'I write plainly and get to the point.';
  account.banned_words = ['synergy'];
  account.professions = ['developer'];
  account.personas = [{ id: newId(), name: 'Lily', note: 'Warm and short, first names only.' }];
  account.roles = [{ id: newId(), name: 'Developer', note: 'Exact names, no marketing.', preset: 'developer' }];
  account.card = cardFrom({ directness: 5, warmth: 4, formality: 2, humor: 3, verbosity: 2 });
  for (const [days, hour, tone, app, words] of SAID) {
    const at = new Date();
    // A day below 1 rolls back into the month before: on 3 March of a common year, five days ago
    // becomes 26 February.
    at.setDate(at.getDate() - days);
    // The minutes vary with the day yet are the same on each run: 9 days ago gives 63 % 60 = 3, so
    // 13:03.
    at.setHours(hour, (days * 7) % 60, 0, 0);
    const lines = words.split('\n');
    // Built here rather than with mannerOf, so the card and banned words set above do not touch
    // the sample texts.
    const manner = { tone, audience: 'none', english: true, dictionary: account.dictionary, banned: [], card: null };
    const text = write(punctuate(lines), manner);
    // A row of today at 11 would lie in the future when this runs at 8, hence the cap at the
    // present. The rows need no order, since keep sorts the journal.
    const id = keep(account, {
      raw: lines.join(' '),
      text,
      language: 'en',
      tone,
      at: Math.min(at.getTime(), Date.now()),
    });
    // An application without an entry in APPS gets grey and its own first letter.
    const [c, l] = APPS[app] ?? ['#6B7280', app.charAt(0)];
    // The time taken grows with age: 600 ms for today, 1400 ms for 20 days ago.
    account.history_apps[id] = { name: app, c, l, ear: 'cloud', ms: 600 + 40 * days };
  }
  const now = new Date().toISOString();
  for (const body of ['Buy milk and bread.', 'Ask Lily about the second apple tree.']) {
    account.notes.push({ id: newId(), title: '', body, pinned: false, created_at: now, updated_at: now });
  }
}

/** For tests: the account of this address, after three weeks of use. */
export function sampleAccount(accounts: Pick<Accounts, 'byEmail'>, email: string): Account {
  const account = accounts.byEmail(email);
  if (!account) throw new Error(`nobody has signed up as ${email}`);
  addSamples(account);
  return account;
}
