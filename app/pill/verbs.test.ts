/*
 * Sends requests to a pill built by startPill and checks the reply, the stored settings and the
 * calls made on its mocks. A test sets the conditions through pill.world or a mock, then calls a
 * verb as the page would. Every test builds its own pill, so nothing carries over from one to the
 * next. The cases go from single verbs to the last dictation, then to the menu and its lists. Time
 * is faked throughout, so waiting for a silent journal costs no real second.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { LastDictation } from '../dictation/outcome';
import { startPill } from './testing';

/**
 * By default the raw text is the lower-case text and there is no journal id. The fields in more
 * are spread last and win, so a test names only what matters to it.
 */
const spoken = (text: string, more: Partial<LastDictation> = {}): LastDictation => ({
  ...{ text, raw: text.toLowerCase(), historyId: null, source: 'auto', output: null },
  ...more,
});

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

describe('a verb of the pill', () => {
  // "constructor" is a name that plain objects inherit, so a careless lookup would find something
  // under it. The last two are no strings at all and fail before the name is looked up.
  it.each([['constructor'], ['quit'], [undefined], [{}]])('is refused when it is %j', async (verb) => {
    expect(await startPill().call(verb as string)).toEqual({ ok: false, error: 'unknown verb' });
  });

  it.each(['close', 'open', 'hide-hour', 'cancel'])(
    '"%s" that comes late leaves an open recording on the pill',
    async (verb) => {
      const pill = startPill();
      pill.sendHud('recording');
      // The state on the pill and the open recording are set separately. Without the second, these
      // verbs would be free to put the pill to rest.
      pill.world.recording = true;
      await pill.call(verb);
      expect(pill.shown()?.state).toBe('recording');
    },
  );

  it('retry sends what was kept, else starts anew', async () => {
    const pill = startPill();
    // A kept recording wins: it is sent again and no new one starts. Only null leads on to
    // toggleRecording.
    pill.world.kept = 'recording-1';
    await pill.call('retry');
    expect(pill.dictation.resendKept).toHaveBeenCalledWith('Retry on the pill', true);
    expect(pill.dictation.toggleRecording).not.toHaveBeenCalled();
    pill.world.kept = null;
    await pill.call('retry');
    expect(pill.dictation.toggleRecording).toHaveBeenCalledOnce();
  });

  // The id that a list uses for "nothing" is stored as an empty string: "none" for a role, "same"
  // for a language. A side other than "to" counts as "from", and a language code is cut after 12
  // characters, which leaves "a-code-that-". An empty source becomes "auto", while an empty target
  // stays empty.
  it.each([
    ['set', { kind: 'role', id: 'none' }, 'defaultRole', ''],
    ['set', { kind: 'lang', id: 'same' }, 'defaultOutputLanguage', ''],
    ['set', { kind: 'lang', id: 'hye' }, 'defaultOutputLanguage', 'hye'],
    ['set', { kind: 'tone', id: 'formal' }, 'defaultTone', 'formal'],
    ['calls-pair', { side: 'from', code: '' }, 'callsFrom', 'auto'],
    ['calls-pair', { side: 'to', code: '' }, 'callsTo', ''],
    ['calls-pair', { side: 'elsewhere', code: 'a-code-that-is-too-long' }, 'callsFrom', 'a-code-that-'],
    ['calls-dub', {}, 'callsDub', true],
    ['calls-dub', { on: false }, 'callsDub', false],
  ] as const)('%s %j stores %s as %j', async (verb, payload, key, value) => {
    const pill = startPill();
    // The old value "before" shows whether the verb has written the key. In the two callsDub rows
    // the later false wins, so a request without "on" has a boolean to flip, from false to true.
    Object.assign(pill.world.settings, { [key]: 'before', callsDub: false });
    expect(await pill.call(verb, payload)).toMatchObject({ ok: true });
    expect(pill.world.settings[key]).toBe(value);
  });

  it('opens no section that does not exist', async () => {
    const pill = startPill();
    await pill.call('open-tab', { tab: 'words' });
    await pill.call('open-tab', { tab: 'admin' });
    // A name that is not among the known tabs falls back to "dictate", so the window still opens
    // on a real section.
    expect(pill.openTab.mock.calls).toEqual([['words'], ['dictate']]);
  });

  it('switches the microphone off for exactly true', async () => {
    const pill = startPill();
    expect(await pill.call('mute', { on: true })).toEqual({ ok: true, muted: true });
    expect(pill.dictationMuted()).toBe(true);
    // "yes" is truthy, yet it switches the microphone on again, since nothing but the boolean true
    // mutes.
    expect(await pill.call('mute', { on: 'yes' })).toEqual({ ok: true, muted: false });
  });

  it('reports a slow drawing, and no other', async () => {
    const pill = startPill();
    // The log is emptied so that the comparison at the end sees only what the two requests wrote.
    pill.log.length = 0;
    await pill.call('drawn', { state: 'recording', ms: 119 });
    // 120.4 is rounded to 120, which reaches the limit, while 119 stays below it and leaves no
    // line.
    await pill.call('drawn', { state: 'recording', ms: 120.4 });
    expect(pill.log).toEqual(['pill: «recording» drawn 120 ms after it was sent']);
  });

  it('tells a note that could not be kept', async () => {
    const pill = startPill();
    // The journal id is trimmed before it is sent, so the spaces around h1 do not reach the
    // service.
    await pill.call('note', { text: 'Hello.', historyId: ' h1 ' });
    expect(pill.apiClient.noteCreate).toHaveBeenLastCalledWith(expect.anything(), 'token', {
      ...{ title: '', body: 'Hello.', source_history_id: 'h1' },
    });
    // The failed request must come back to the page as a plain answer, not as an exception.
    pill.apiClient.noteCreate.mockRejectedValue(new Error('full'));
    expect(await pill.call('note', { text: 'Hello.' })).toEqual({ ok: false });
  });
});

describe('the last dictation', () => {
  it('is inserted and copied, unless there is none', async () => {
    const pill = startPill();
    expect(await pill.call('paste-last')).toEqual({ ok: false, error: 'empty' });
    expect(await pill.call('copy-last')).toEqual({ ok: false, error: 'empty' });
    pill.setLastDictation(spoken('Hello.'));
    // The page learns only that the insertion failed, not the method. Copying afterwards works all
    // the same, as it does not depend on the insertion.
    pill.insert.mockResolvedValue({ ok: false, method: 'none' });
    expect(await pill.call('paste-last')).toEqual({ ok: false });
    expect(await pill.call('copy-last')).toEqual({ ok: true });
    expect(pill.copy).toHaveBeenCalledWith('Hello.');
  });

  it('is rewritten from what was said, each time', async () => {
    const pill = startPill();
    pill.setLastDictation(spoken('Hello.', { raw: 'uh hello', historyId: 'h1', output: 'de' }));
    expect(await pill.call('restyle', { kind: 'tone', id: 'formal' })).toEqual({
      ...{ ok: true, text: 'Rewritten.', historyId: 'h1' },
    });
    // This second choice starts again from the raw text, not from "Rewritten.", so the formal tone
    // of the first is gone and its field is back to "none". The output language of the dictation,
    // "de", stays in both requests.
    await pill.call('restyle', { kind: 'role', id: 'none' });
    expect(pill.apiClient.rewrite.mock.calls.map((call: unknown[]) => call[2])).toEqual([
      {
        text: 'uh hello',
        source_language: 'auto',
        output_language: 'de',
        tone: 'formal',
        audience: 'none',
        role: null,
      },
      { text: 'uh hello', source_language: 'auto', output_language: 'de', tone: 'none', audience: 'none', role: null },
    ]);
    expect(pill.lastDictation().text).toBe('Rewritten.');
  });

  it('keeps its text when it came while an older one was rewritten', async () => {
    const pill = startPill();
    pill.setLastDictation(spoken('First.'));
    // Not awaited on purpose of the case: the second dictation has to arrive while this rewrite is
    // still under way.
    const rewriting = pill.call('restyle', { kind: 'tone', id: 'formal' });
    // Neither has an id in the journal yet.
    pill.setLastDictation(spoken('Second.'));
    // The page still gets the text it asked for, but it is not stored over the newer dictation.
    // Both ids are null, so comparing ids alone would take the second dictation for the first.
    expect(await rewriting).toMatchObject({ ok: true, text: 'Rewritten.' });
    expect(pill.lastDictation().text).toBe('Second.');
  });

  // The title of each row is also the error expected. A text of spaces counts as nothing, both as
  // the source of a rewrite and as the answer to it.
  it.each([
    ['not signed in', (pill: ReturnType<typeof startPill>) => void Object.assign(pill.world, { token: null })],
    ['nothing to rewrite', (pill: ReturnType<typeof startPill>) => pill.setLastDictation(spoken(' '))],
    ['rewrite failed', ({ apiClient }: ReturnType<typeof startPill>) => void apiClient.rewrite.mockRejectedValue('no')],
    ['empty', ({ apiClient }: ReturnType<typeof startPill>) => void apiClient.rewrite.mockResolvedValue({ text: ' ' })],
  ])('is not rewritten: %s', async (error, change) => {
    const pill = startPill();
    pill.setLastDictation(spoken('Hello.'));
    // The change comes after the dictation is stored, so the row's own condition is what stops the
    // rewrite.
    change(pill);
    expect(await pill.call('restyle', { kind: 'tone', id: 'formal' })).toEqual({ ok: false, error });
  });

  it('is found in the journal after a restart, for each person their own', async () => {
    const pill = startPill();
    pill.apiClient.history.mockResolvedValue({
      items: [{ id: 'h9', final_text: 'Yesterday.', raw_text: 'yesterday' }],
    });
    // With no dictation since the start, the newest text comes from the journal: final_text is
    // shown and raw_text is kept for a later rewrite.
    expect(await pill.call('hub')).toMatchObject({ last: 'Yesterday.' });
    expect(pill.lastDictation()).toMatchObject({ raw: 'yesterday', historyId: 'h9' });

    // Another person is signed in now, so the text found for the first one must no longer appear.
    pill.world.email = 'bob@example.org';
    pill.apiClient.history.mockResolvedValue({ items: [] });
    expect(await pill.call('hub')).toMatchObject({ last: '' });
    await pill.call('hub');
    // One request for each person: an empty journal is remembered too, so the second menu for the
    // same person asks nothing.
    expect(pill.apiClient.history).toHaveBeenCalledTimes(2);
  });

  it('does not hold the menu up while the journal is silent', async () => {
    const pill = startPill();
    // A promise that never settles. If the menu simply waited for the journal, it would never be
    // answered.
    pill.apiClient.history.mockReturnValue(new Promise(() => {}));
    const menu = pill.call('hub');
    await vi.advanceTimersByTimeAsync(1000);
    expect(await menu).toMatchObject({ ok: true, last: '' });
  });
});

it('the menu says how the next text will be written', async () => {
  const pill = startPill();
  expect(await pill.call('hub')).toMatchObject({
    muted: false,
    lang: { id: 'same', label: '🌐 As spoken' },
    tone: { id: 'none', label: 'Natural' },
    audience: { id: 'none', label: 'My style' },
    role: { id: 'none', label: 'No role' },
  });
  const chosen = { defaultOutputLanguage: 'hye', defaultTone: 'warm', defaultAudience: 'boss', defaultRole: 'r1' };
  Object.assign(pill.world.settings, chosen);
  // The role is chosen before its name is known, so the row keeps the id and shows "…" until the
  // list of roles holds it.
  expect(await pill.call('hub')).toMatchObject({
    lang: { id: 'hye', label: '🇦🇲 Հայերեն' },
    tone: { id: 'warm', label: 'Warm' },
    audience: { id: 'boss', label: 'Boss' },
    role: { id: 'r1', label: '…' },
  });
  pill.world.roles = [{ id: 'r1', label: 'Doctor' }];
  expect(await pill.call('hub')).toMatchObject({ role: { id: 'r1', label: 'Doctor' } });
});

describe('the lists of the menu', () => {
  const ids = ({ items }: Record<string, unknown>) => (items as { id: string }[]).map(({ id }) => id);

  it('offers the favourite languages first', async () => {
    const pill = startPill();
    // "hy" and "EN" are found as "hye" and "en" and are not listed again further down, while the
    // unknown "xx" is dropped.
    pill.world.settings.favoriteLanguages = ['hy', 'EN', 'xx'];
    const lists = await pill.call('lists', { kind: 'lang' });
    expect(ids(lists)).toEqual(['same', 'hye', 'en', 'ru', 'es', 'de', 'fr', 'zh', 'tr', 'ar']);
    pill.world.settings.favoriteLanguages = ['it', 'pt', 'ja', 'ko', 'hi', 'uk', 'pl'];
    // The list is cut to twelve: "same" and the seven favourites take eight places, which leaves
    // four for the usual languages.
    expect(ids(await pill.call('lists', { kind: 'lang' }))).toHaveLength(12);
  });

  it('offers roles with the way out, and nothing when there are none', async () => {
    const pill = startPill();
    expect(await pill.call('lists', { kind: 'role' })).toEqual({ ok: true, items: [] });
    pill.world.roles = Array.from({ length: 20 }, (_, place) => ({ id: `r${place}`, label: 'Role' }));
    expect(ids(await pill.call('lists', { kind: 'role' })).slice(0, 2)).toEqual(['none', 'r0']);
    // Twenty roles are cut to twelve, and "none" comes on top of them, which makes 13.
    expect(ids(await pill.call('lists', { kind: 'role' }))).toHaveLength(13);
  });

  it('shortens a clip’s label and keeps its text', async () => {
    // This is 100 characters long. The label gets the first 28 of them, and the id is the clip's
    // place in the list.
    const text = 'word '.repeat(20);
    const pill = startPill({ recentClips: async () => [{ text }] });
    expect(await pill.call('lists', { kind: 'clip' })).toEqual({
      ...{ ok: true, items: [{ id: '0', label: text.slice(0, 28), text }] },
    });
  });

  it('is empty when it cannot be had', async () => {
    const pill = startPill();
    expect(await pill.call('lists', { kind: 'model' })).toEqual({ ok: true, items: [] });
    expect(pill.log).toContain('hud list failed (model): Cannot reach Murvo.');
    // An inherited name again: it must not be taken for a kind of list.
    expect(await pill.call('lists', { kind: 'constructor' })).toEqual({ ok: true, items: [] });
  });
});
