/*
 * Scores a questionnaire about a person's traits and picks the statements to show next. Both
 * routes answer with the result of traits(), which works everything out afresh from the raw
 * answers, the two lists of set-aside statements and the count of answers per day. The POST route
 * checks its input, merges it into the account and then reports the new state.
 */
import { calendar, isDay } from '../calendar';
import type { Service } from '../context';
import { DOMAIN_NAMES, DOMAINS, FACETS, worded } from '../data/questions';
import { invalid, isRecord, isScale, jsonBody, queryNumber, textList } from '../input';
import type { Account } from '../state';
import { streak } from './figures';

const DAILY_GOAL = 5;

/**
 * Ids count from 1 within a facet, and stored answers are keyed by them. Reordering a facet's
 * statements in the data would tie old answers to other statements.
 */
const statementId = (key: string, index: number) => `${key}-${index + 1}`;
/**
 * The second statement of each facet is marked as against: agreeing with it lowers the score.
 */
const STATEMENTS = FACETS.flatMap((facet) =>
  facet.statements.map((text, index) => ({ id: statementId(facet.key, index), text, facet, against: index === 1 })),
);

/** The mean on the 1 to 5 scale, with an interval that narrows as answers come in. */
function score(values: number[]) {
  if (values.length === 0) return { score: null, ci: null, n: 0 };
  const mean = values.reduce((sum, value) => sum + value, 0) / values.length;
  // The margin shrinks with the square root of the count: 1.5 for one answer, 0.5 for nine.
  const margin = 1.5 / Math.sqrt(values.length);
  // Clamps to the scale, then rounds to one decimal. For the values 4 and 5 the mean is 4.5 and
  // the margin about 1.06, which gives an interval of 3.4 to 5.
  const bound = (value: number) => Math.round(Math.min(5, Math.max(1, value)) * 10) / 10;
  return { score: bound(mean), ci: [bound(mean - margin), bound(mean + margin)], n: values.length };
}

function traits(
  { traits: { answers, dismissed, postponed, days } }: Account,
  count: number,
  day: string,
  lang: string,
) {
  // Answers are stored as given and turned round only here: a 5 on a statement marked against
  // counts as 1. Ids that are in answers but not in STATEMENTS are left out.
  const given = STATEMENTS.flatMap(({ id, facet, against }) => {
    const value = Object.hasOwn(answers, id) ? answers[id] : undefined;
    return value === undefined ? [] : [{ id, facet, value: against ? 6 - value : value }];
  });
  // Domains, facets and the ranking below all use this one helper, so they rest on the same turned
  // values.
  const of = (fits: (facet: (typeof FACETS)[number]) => boolean) =>
    score(given.filter(({ facet }) => fits(facet)).map(({ value }) => value));
  // Dismissed statements are gone for good, while postponed ones stay open and merely sink. In a
  // domain with 3 answers a statement ranks 3, or 103 once postponed, and the lowest ranks are
  // shown first.
  const open = STATEMENTS.filter(({ id }) => !Object.hasOwn(answers, id) && !dismissed.includes(id));
  // Where least is known comes first, what was put off last.
  const rank = ({ id, facet }: (typeof STATEMENTS)[number]) =>
    of(({ domain }) => domain === facet.domain).n + (postponed.includes(id) ? 100 : 0);
  // A day counts towards the streak from its fifth new answer on.
  const reached = new Set(Object.keys(days).filter((key) => (days[key] ?? 0) >= DAILY_GOAL));
  return {
    daily: { goal: DAILY_GOAL, today: days[day] ?? 0, streak: streak(reached, day) },
    traits: Object.fromEntries(DOMAINS.map((domain) => [domain, of((facet) => facet.domain === domain)])),
    labels: Object.fromEntries(DOMAINS.map((domain) => [domain, worded(DOMAIN_NAMES[domain], lang)])),
    facets: FACETS.map((facet) => ({
      domain: facet.domain,
      key: facet.key,
      label: worded(facet.name, lang),
      ...of((other) => other === facet),
    })),
    progress: {
      answered: given.length,
      total: STATEMENTS.length,
      confidence: Math.round((100 * given.length) / STATEMENTS.length) / 100,
    },
    next: open
      .map((statement) => ({ statement, rank: rank(statement) }))
      .sort((one, other) => one.rank - other.rank)
      .slice(0, count)
      .map(({ statement }) => ({ id: statement.id, text: worded(statement.text, lang) })),
  };
}

export function traitsRoutes({ app, changed }: Service) {
  // Worked out at each call, so a service that runs past midnight moves on to the new day.
  const today = () => calendar(Intl.DateTimeFormat().resolvedOptions().timeZone)(Date.now()).day;
  const count = (text: string | undefined) => queryNumber(text, 5, 1, 50);

  app.get('/v1/traits', (c) => {
    const date = c.req.query('local_date');
    const day = isDay(date) ? date : today();
    return c.json(traits(c.get('account'), count(c.req.query('count')), day, c.req.query('lang') || 'en'));
  });

  app.post('/v1/traits/answers', (c) => {
    const account = c.get('account');
    const fields = jsonBody(c);
    const answers = isRecord(fields.answers) ? Object.entries(fields.answers) : [];
    const known = (id: string) => STATEMENTS.some((statement) => statement.id === id);
    // Every answer is checked before the account is touched, so one bad entry leaves nothing half
    // saved.
    const values: [string, number][] = answers.map(([id, value]) => {
      if (!known(id) || !isScale(value)) throw invalid('answers', 'must be numbers from 1 to 5 for open questions');
      return [id, value];
    });
    // Unknown ids are dropped silently here, unlike in answers, where they are refused.
    const list = (name: string) => (name in fields ? textList(fields, name, 100).filter(known) : []);
    const [postponed, dismissed] = [list('postponed'), list('dismissed')];
    const date = fields.local_date;
    const day = typeof date === 'string' && isDay(date) ? date : today();
    // This must come before the merge below, after which no id would be new. Changing an earlier
    // answer updates its value but adds nothing to the day's count.
    const fresh = values.filter(([id]) => !Object.hasOwn(account.traits.answers, id));
    Object.assign(account.traits.answers, Object.fromEntries(values));
    account.traits.days[day] = (account.traits.days[day] ?? 0) + fresh.length;
    // The Set keeps an id from piling up when it is postponed again. An id stays listed after it
    // is answered, which does no harm because traits() leaves answered statements out of the open
    // ones.
    account.traits.postponed = [...new Set([...account.traits.postponed, ...postponed])];
    account.traits.dismissed = [...new Set([...account.traits.dismissed, ...dismissed])];
    changed();
    return c.json(traits(account, count(c.req.query('count')), day, c.req.query('lang') || 'en'));
  });
}
