/*
 * Checks how voice clips, the persona card, the trait questions and the activity figures behave
 * when answers come late, are refused or have been overtaken. The voice tests go through all of
 * `createRecords`, with a Map as storage; the others build a single store over a stubbed api.
 * Where order matters, `answeredLater` holds requests open, and the test answers them by number,
 * counted from 0 in the order of the calls. Between such steps `later()` lets requests go out and
 * answers arrive before anything is expected.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ask } from '../kit/ask';
import { createRecords, type RecordsPorts } from '.';
import { createInsights, type InsightsPorts } from './insights';
import { createPersona, type PersonaPorts } from './persona';
import { answeredLater, bridge, REFUSED } from './testing';
import { createTraits, type TraitsPorts } from './traits';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());
/**
 * No time passes, yet timers that are due and promises that have settled run on, so a chain of
 * awaits inside a store gets to its next request.
 */
const later = () => vi.advanceTimersByTimeAsync(0);
const uiLang = () => 'en';

/**
 * A second call with the same `stored` stands for a new run: what was only in memory is gone, what
 * was written to the Map is still there.
 */
const newRecords = (api: object, stored = new Map<string, string>()) =>
  createRecords({
    ...bridge<RecordsPorts>({ email: () => 'a@b.c', findText: (key: string) => key }),
    api: bridge<RecordsPorts['api']>(api),
    storage: { getItem: (key) => stored.get(key) ?? null, setItem: (key, value) => void stored.set(key, value) },
  });
const newVoices = (api: object) => newRecords(api).voices;

it('takes the clip that is kept only while it says what the text says', async () => {
  const stored = new Map<string, string>();
  // The service's side: texts that it has spoken before, across all the runs of this test.
  const earlier = new Set<string>();
  const api = {
    editHistory: async () => ({ ok: true }),
    voiceCatalogue: async () => null,
    voiceAudio: async () => ({ ok: true, file: 'kept' }),
    voiceSay: async (text: string) => {
      const cached = earlier.has(text);
      earlier.add(text);
      // `makeClip` notes a text only when `cached` is not set, since a clip from earlier need not
      // be the one that the service has for the entry now.
      return { ok: true, file: 'new', cached };
    },
  };
  /** Each time in a run of its own. */
  const clipOf = async (historyId: string, text: string, more: object = {}) => {
    const clip = await newRecords(api, stored).voices.makeClip({ text, historyId, storedText: text, ...more });
    return clip.ok && clip.file;
  };
  // Nothing is noted for the entry yet, so `storedText` decides. It equals the text, `voiceAudio`
  // is asked, and "Hi." is noted.
  expect(await clipOf('a-1', 'Hi.')).toBe('kept');
  expect(await clipOf('a-1', 'Hi.', { force: true })).toBe('new');
  // The id without its hyphen finds the same note, because ids go through `hid` first.
  expect(await clipOf('a1', 'Hi.')).toBe('kept');
  // Corrected on another device.
  expect(await clipOf('a-1', 'Hello.')).toBe('new');
  // The clip made just before noted "Hello.", so the digests agree and the service's clip is
  // taken.
  expect(await clipOf('a-1', 'Hello.')).toBe('kept');
  // Made earlier, while the service has the one that says "Hello."
  expect([await clipOf('a-1', 'Hi.'), await clipOf('a-1', 'Hi.')]).toEqual(['new', 'new']);

  // The edit has to leave a mark although no clip was made here. Without one `says` gives
  // undefined, `storedText` equals the text, and a clip of the old words would be taken.
  await newRecords(api, stored).journal.saveHistoryEdit('b-2', 'Better.');
  expect(await clipOf('b2', 'Better.')).toBe('new');
  // No note for this entry either, but "Said." is not "Translated.", so the kept clip is not even
  // asked for.
  expect(await clipOf('c-3', 'Translated.', { storedText: 'Said.' })).toBe('new');
});

it('has the first clip of a run made in the picked voice', async () => {
  const voiceSay = vi.fn(async () => ({ ok: true, file: 'new' }));
  // Nothing has called `loadVoices()`, so `makeClip` has to wait for the catalogue itself before
  // it reads which voice is selected.
  await newVoices({ voiceCatalogue: async () => ({ selected: 'v1' }), voiceSay }).makeClip({ text: 'Hi.' });
  expect(voiceSay).toHaveBeenCalledWith('Hi.', { voice: 'v1' });
});

it('sends no sample without consent, also when it was withdrawn during the recording', async () => {
  const voiceEnroll = vi.fn(async () => ({ ok: true, status: { enrolled: true } }));
  const voices = newVoices({ voiceEnroll, voiceCatalogue: async () => null });
  const sample = (size: number) => voices.enrollVoice(new Uint8Array(size), 'en');
  // Long enough, so consent alone decides. It is looked at before the length, and when the
  // finished sample is handed over.
  expect(await sample(24_000)).toEqual({ ok: false, why: 'no consent' });
  voices.setConsent(true);
  // One byte under the least size; 24,000 itself is enough, as the last expectation shows.
  expect(await sample(23_999)).toEqual({ ok: false, why: 'too short' });
  expect(voiceEnroll).not.toHaveBeenCalled();
  // Array entries are evaluated in order, so `hasOwnVoice()` is asked after the enrolment has
  // brought its status.
  expect([await sample(24_000), voices.hasOwnVoice()]).toEqual([{ ok: true }, true]);
});

it('keeps a voice that was picked while the list of voices was read', async () => {
  const reading = answeredLater<object>();
  const voices = newVoices({
    voiceCatalogue: reading.method,
    voiceDelete: async () => ({ ok: true }),
    voiceSelect: async (selected: string) => ({ ok: true, catalogue: { selected } }),
  });
  // Not awaited: after the deletion it reads the catalogue, and that read is to stay open. No
  // voice is selected when it starts.
  voices.deleteOwnVoice();
  await later();
  await voices.selectVoice('b');
  // The read began with nothing selected and ends with "b" selected, so the answer is taken, but
  // with "b" in place of its "a".
  reading.answer(0, { selected: 'a' });
  await later();
  expect(voices.voiceCatalogue()?.selected).toBe('b');
});

it('keeps the card through reads that fail, and its unknown fields through changes', async () => {
  let isDown = false;
  const stored = { archetype: 'Clear', axes: { humor: 2 }, made_by: 'hand' };
  const personaSave = vi.fn(async () => REFUSED);
  const persona = createPersona({
    api: bridge<PersonaPorts['api']>({
      // A read that fails softly still says `ok: true`, with `persona: null`; taken at its word it
      // would wipe the card.
      personaGet: async () =>
        isDown ? { ok: true, persona: null, duel: null, soft: true } : { ok: true, persona: stored, duel: null },
      personaSave,
    }),
    ask,
    uiLang,
  });
  await persona.loadPersona();
  isDown = true;
  await persona.loadPersona();
  isDown = false;
  // The edit gets the whole card and spreads it, so `made_by` travels along. The new humor shows
  // before the service has answered.
  const saving = persona.savePersona((card) => ({ ...card, axes: { humor: 5 } }));
  expect(persona.persona()).toEqual({ ...stored, axes: { humor: 5 } });
  await saving;
  expect(personaSave).toHaveBeenCalledWith({ ...stored, axes: { humor: 5 } });
  // The refusal puts humor back from 5 to 2.
  expect(persona.persona()).toEqual(stored);
});

it('asks the last question again when the answers could not be saved, and sends them once', async () => {
  const submitting = answeredLater<object>();
  const option = { label: 'x', value: 1 };
  const persona = createPersona({
    api: bridge<PersonaPorts['api']>({
      personaGet: async () => ({ ok: true, persona: null, duel: null }),
      personaQuiz: async () => ({
        ok: true,
        cards: ['warmth', 'humor'].map((axis) => ({ axis, question: axis, a: option, b: option })),
      }),
      personaQuizSubmit: submitting.method,
    }),
    ask,
    uiLang,
  });
  await persona.loadPersona();
  await persona.offerQuiz();
  expect(await persona.pickPersonaQuiz(1)).toBe('next');
  // Humor is the second of two questions, so this pick sends the answers, and the request stays
  // open while another pick is tried.
  const last = persona.pickPersonaQuiz(5);
  expect([await persona.pickPersonaQuiz(4), persona.quizCard()?.axis]).toEqual(['ignored', 'humor']);
  submitting.answer(0, REFUSED);
  expect(await last).toBe('failed');
  // The 3 takes the place of the refused 5; warmth keeps its 1 and is not asked again.
  const again = persona.pickPersonaQuiz(3);
  await later();
  submitting.answer(1, { ok: true, persona: { archetype: 'Warm' } });
  expect([await again, persona.quiz(), persona.persona()]).toEqual(['made', null, { archetype: 'Warm' }]);
  expect(submitting.method.mock.calls[1]).toEqual([
    [
      { axis: 'warmth', value: 1 },
      { axis: 'humor', value: 3 },
    ],
  ]);
});

it('asks again for questions that were still on their way in the former language', async () => {
  const reading = answeredLater<object>();
  let spoken = 'en';
  const traits = createTraits({
    api: bridge<TraitsPorts['api']>({ traitsProfile: reading.method }),
    ask,
    uiLang: () => spoken,
  });
  traits.loadTraits();
  await later();
  spoken = 'de';
  traits.followLanguage();
  // These English questions arrive after the language has changed, so they must not be what stays.
  reading.answer(0, { ok: true, body: { next: [{ id: 'a', text: 'I plan ahead.' }] } });
  await later();
  reading.answer(1, { ok: true, body: { next: [{ id: 'a', text: 'Ich plane voraus.' }] } });
  await later();
  expect(traits.traitsData()?.next?.[0]?.text).toBe('Ich plane voraus.');
  expect(reading.method.mock.calls).toMatchObject([[{ lang: 'en' }], [{ lang: 'de' }]]);
});

it('postpones what was left open in a round, and keeps a round that could not be saved', async () => {
  const next = ['a', 'b', 'c'].map((id) => ({ id, text: id }));
  const traitsAnswers = vi.fn(async (): Promise<object> => REFUSED);
  const traits = createTraits({
    api: bridge<TraitsPorts['api']>({
      traitsProfile: async () => ({ ok: true, body: { next } }),
      traitsAnswers,
      traitsDaily: async () => null,
    }),
    ask,
    uiLang,
  });
  await traits.loadTraits();
  traits.openQuiz();
  traits.answerQuiz('a', 4);
  traits.answerQuiz('b', 2);
  // b already had a 2. Dismissing it takes the answer out, so b goes into `dismissed` alone, and
  // c, left untouched, is postponed.
  traits.dismissQuestion('b');
  await traits.saveQuizRound();
  expect(traitsAnswers).toHaveBeenCalledWith(
    expect.objectContaining({ answers: { a: 4 }, postponed: ['c'], dismissed: ['b'] }),
  );
  expect(traits.quiz()?.answers.get('a')).toBe(4);
  traitsAnswers.mockResolvedValue({ ok: true, body: { next: [] } });
  await traits.saveQuizRound();
  expect(traits.quiz()).toMatchObject({ items: [], saved: true });
});

it('shows the figures of the period that was asked for last, and no other', async () => {
  const reading = answeredLater<object>();
  const insights = createInsights({ api: bridge<InsightsPorts['api']>({ insightsActivity: reading.method }), ask });
  const week = (start: string, end: string) => ({
    ok: true,
    activity: { start, end, today: '2025-04-01', first_date: '2025-03-20' },
  });
  insights.loadActivity();
  reading.answer(0, week('2025-03-31', '2025-04-06'));
  await later();
  // The first date lies before this week, so there is a step back; today lies within it, so there
  // is none ahead.
  expect([insights.canStep(-1), insights.canStep(1)]).toEqual([true, false]);
  // Asks for the day before the shown week began. The old figures go at once, so they never stand
  // under the new period.
  insights.stepPeriod(-1);
  expect(insights.activity()).toBeNull();
  insights.setUnit('month');
  // The week's answer comes while the month is awaited. It is dropped, and the figures stay null
  // until the third request is answered.
  reading.answer(1, week('2025-03-24', '2025-03-30'));
  await later();
  expect(insights.activity()).toBeNull();
  expect(reading.method.mock.calls).toEqual([
    ['week', '', 1],
    ['week', '2025-03-30', 1],
    ['month', '', 1],
  ]);
});
