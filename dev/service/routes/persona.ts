/*
 * Keeps an account's voice card and a daily comparison of texts written with and without it. A
 * card arrives whole by PUT, or is built from quiz picks by cardFrom, which turns axis values into
 * wording from POLES. The duel routes share account.duels: the GET makes or repeats the day's
 * pair, and the pick closes it and moves the tallies that the persona route reports.
 */
import { calendar } from '../calendar';
import type { Service } from '../context';
import { AXES, type Axis, QUIZ, worded } from '../data/questions';
import { type Fields, invalid, isRecord, isScale, jsonBody, Refusal, textList } from '../input';
import { mannerOf } from '../journal';
import { type Account, newId, type VoiceCard } from '../state';
import { write } from '../writing';

const isAxis = (key: unknown): key is Axis => AXES.some((axis) => axis === key);

/** Names, habits and things to avoid for the two ends of each axis. */
const POLES: Record<Axis, { low: [string, string, string]; high: [string, string, string] }> = {
  directness: {
    low: ['The diplomat', 'Softens a refusal', 'Blunt orders'],
    high: ['The straight talker', 'Comes to the point first', 'Long introductions'],
  },
  warmth: {
    low: ['The cool head', 'Keeps feelings out of it', 'Exclamation marks'],
    high: ['The kind voice', 'Thanks people by name', 'Cold one-word answers'],
  },
  formality: {
    low: ['The easy friend', 'Writes as they speak', 'Stiff phrases'],
    high: ['The careful writer', 'Uses full forms', 'Slang'],
  },
  humor: {
    low: ['The serious one', 'Sticks to the facts', 'Jokes at work'],
    high: ['The wit', 'Adds a light remark', 'Heavy seriousness'],
  },
  verbosity: {
    low: ['The minimalist', 'Short sentences', 'Repeating oneself'],
    high: ['The storyteller', 'Tells things in order', 'Answers without reasons'],
  },
};

/**
 * Ranks the axes by their distance from the middle value 3 and takes the wording of the strongest.
 * With { warmth: 5, humor: 2 } the offsets are 2 and -1, so the archetype is 'The kind voice' and
 * the moves are 'Thanks people by name' and 'Sticks to the facts'. A missing axis counts as 3 and
 * drops out; equal distances keep the order of AXES.
 */
export function cardFrom(axes: Partial<Record<Axis, number>>): VoiceCard {
  const strong = AXES.map((axis) => ({ axis, off: (axes[axis] ?? 3) - 3 }))
    .filter(({ off }) => off !== 0)
    .sort((one, other) => Math.abs(other.off) - Math.abs(one.off));
  const poles = strong.map(({ axis, off }) => POLES[axis][off < 0 ? 'low' : 'high']);
  // When no axis leaves the middle, poles is empty: the archetype falls back and both lists stay
  // empty.
  return {
    archetype: poles[0]?.[0] ?? 'The balanced one',
    axes,
    signature_moves: poles.slice(0, 3).map(([, move]) => move),
    avoid: poles.slice(0, 2).map(([, , avoided]) => avoided),
    self_description: '',
    register_by_language: {},
  };
}

/**
 * Builds a complete card from whatever was sent, so a field left out is reset and not carried over
 * from the earlier card. An empty archetype is derived from the axes.
 */
function readCard(fields: Fields): VoiceCard {
  const axes = isRecord(fields.axes) ? fields.axes : {};
  const known: Partial<Record<Axis, number>> = {};
  for (const [axis, value] of Object.entries(axes)) {
    // One unknown axis or value off the scale refuses the whole card, while axes that are missing
    // or no record simply count as none.
    if (!isAxis(axis) || !isScale(value)) throw invalid('axes', 'must be numbers from 1 to 5');
    known[axis] = value;
  }
  const text = (name: string) => (typeof fields[name] === 'string' ? fields[name].slice(0, 1000) : '');
  const registers = isRecord(fields.register_by_language) ? Object.entries(fields.register_by_language) : [];
  return {
    archetype: text('archetype') || cardFrom(known).archetype,
    axes: known,
    signature_moves: 'signature_moves' in fields ? textList(fields, 'signature_moves', 50) : [],
    avoid: 'avoid' in fields ? textList(fields, 'avoid', 50) : [],
    self_description: text('self_description'),
    register_by_language: Object.fromEntries(registers.map(([language, register]) => [language, String(register)])),
  };
}

/** One of today's dictations written with the card and without; none when both read the same. */
function pairOfToday(account: Account, today: string, dayOf: (time: string) => string) {
  const { last } = account.duels;
  // At most one pair is made a day. While open it is returned again with the same id and the same
  // sides; once answered or skipped, the rest of the day gives null.
  if (last?.day === today) return last.open ? last : null;
  const texts = account.history.filter(({ created_at }) => dayOf(created_at) === today);
  if (!account.card || texts.length < 2) return null;
  for (const { raw_text } of texts) {
    const own = write(raw_text, mannerOf(account, { tone: 'my_voice', english: true }));
    const plain = write(raw_text, mannerOf(account, { tone: 'none', english: true }));
    // Equal texts leave nothing to choose between, so the next dictation is tried. If all are
    // equal nothing is stored, and a later request on the same day tries again.
    if (own === plain) continue;
    // The side of the card's text is drawn at random and remembered in card. The GET route leaves
    // that field out of its answer, so the choice is made blind.
    const card = Math.random() < 0.5 ? 'a' : 'b';
    const [a, b] = card === 'a' ? [own, plain] : [plain, own];
    account.duels.last = { id: newId(), day: today, a, b, card, open: true };
    return account.duels.last;
  }
  return null;
}

export function personaRoutes({ app, changed }: Service) {
  app.get('/v1/persona', (c) => {
    const { card, duels } = c.get('account');
    return c.json({ persona: card, duel: { answered: duels.answered, wins: duels.wins } });
  });

  app.put('/v1/persona', (c) => {
    const account = c.get('account');
    account.card = readCard(jsonBody(c));
    changed();
    return c.json(account.card);
  });

  app.delete('/v1/persona', (c) => {
    c.get('account').card = null;
    changed();
    return c.json({ ok: true });
  });

  app.get('/v1/persona/quiz', (c) => {
    // The || also turns an empty lang into 'en', which ?? would let through.
    const language = c.req.query('lang') || 'en';
    const cards = QUIZ.map(({ axis, question, a, b }) => ({
      axis,
      question: worded(question, language),
      a: { label: worded(a.label, language), value: a.value },
      b: { label: worded(b.label, language), value: b.value },
    }));
    return c.json({ cards });
  });

  app.post('/v1/persona/quiz', (c) => {
    const account = c.get('account');
    const { picks } = jsonBody(c);
    if (!Array.isArray(picks)) throw invalid('picks', 'must be a list');
    const axes: Partial<Record<Axis, number>> = {};
    for (const pick of picks) {
      if (!isRecord(pick) || !isAxis(pick.axis) || !isScale(pick.value)) throw invalid('picks', 'must hold quiz picks');
      // When an axis is picked twice, the later value wins.
      axes[pick.axis] = pick.value;
    }
    // The quiz does not overwrite a card: it has to be deleted first. Only PUT replaces one
    // directly.
    if (account.card) throw new Refusal(409, 'There is a card already.');
    account.card = cardFrom(axes);
    changed();
    return c.json(account.card);
  });

  // One calendar serves both today's date and the dictations' dates, so the two are compared in
  // the same time zone. The zone is read once, when the routes are registered.
  const at = calendar(Intl.DateTimeFormat().resolvedOptions().timeZone);

  app.get('/v1/persona/duel', (c) => {
    const pair = pairOfToday(c.get('account'), at(Date.now()).day, (time) => at(time).day);
    // Although this is a GET, pairOfToday may have stored a new pair, and the later pick must find
    // it by its id.
    changed();
    return pair ? c.json({ duel_id: pair.id, a: pair.a, b: pair.b }) : c.body(null, 204);
  });

  app.post('/v1/persona/duel/pick', (c) => {
    const { duels } = c.get('account');
    const { duel_id, choice } = jsonBody(c);
    if (choice !== 'a' && choice !== 'b' && choice !== 'skip') throw invalid('choice', 'must be a, b or skip');
    const pair = duels.last;
    // Only the latest pair is kept, so the id of an earlier day's pair is unknown once a new one
    // is made.
    if (!pair || pair.id !== duel_id) throw new Refusal(404, 'This pair is unknown.');
    if (!pair.open) throw new Refusal(409, 'This pair has been answered.');
    // A skip closes the pair too and so uses up the day, but it leaves both counters alone. With
    // card 'b', choosing 'b' adds to answered and wins, and choosing 'a' adds to answered only.
    pair.open = false;
    const won = choice === pair.card;
    if (choice !== 'skip') {
      duels.answered += 1;
      duels.wins += won ? 1 : 0;
    }
    changed();
    return c.json({ picked_persona: choice === 'skip' ? null : won });
  });
}
