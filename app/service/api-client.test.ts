import { describe, expect, it } from 'vitest';
import { ApiError, parseJson } from './answers';
import { createApiClient } from './api-client';
import type { ApiRequest, RequestOptions } from './api-request';
import { dictateFields } from './dictation-form';

/** What each operation asks for, without a network: the requests themselves are tried beside `apiRequest`. */
function recorded(answer: () => unknown = () => ({})) {
  const asked: { line: string; options: RequestOptions }[] = [];
  const apiRequest: ApiRequest = async (_base, method, path, options = {}) => {
    asked.push({ line: `${method} ${path}`, options });
    return answer();
  };
  return { client: createApiClient(apiRequest), asked };
}

const partsOf = (options: RequestOptions | undefined) =>
  [...(options?.form?.entries() ?? [])].map(([name, value]) => [
    name,
    typeof value === 'string' ? value : `${value.name} ${value.type}`,
  ]);

describe('the catalogue', () => {
  it('encodes ids as one path segment and queries as the service reads them', async () => {
    const { client, asked } = recorded(() => ({ items: [] }));
    await client.noteDelete('b', 't', 'a/b c');
    await client.searchHistory('b', 't', 'two words', '');
    await client.professionTerms('b', 't', { id: 'law', q: 'two words', offset: 0, limit: 200 });
    await client.professionTerms('b', 't', { id: 'law', q: '', lang: '', offset: 0, limit: 200 });
    await client.traits('b', 't');
    await client.traitsAnswers('b', 't', { answers: {} });
    await client.history('b', 't', Number.NaN);
    await client.insightsActivity('b', 't', { unit: 'day', tz: '', week_start: '1' });
    expect(asked.map(({ line }) => line)).toEqual([
      'DELETE /v1/notes/a%2Fb%20c',
      'GET /v1/history/search?q=two%20words&lang=all',
      'GET /v1/profession/law/terms?q=two+words&offset=0&limit=200',
      'GET /v1/profession/law/terms?offset=0&limit=200',
      'GET /v1/traits',
      'POST /v1/traits/answers?count=5',
      'GET /v1/history?limit=50',
      'GET /v1/insights/activity?unit=day&tz=&week_start=1',
    ]);
  });

  it.each([
    ['a text of somebody on the way', parseJson('upstream ok')],
    ['no answer', null],
    ['an answer without its list', { error: 'maintenance' }],
  ])('takes %s for a lost connection, where a whole list would be saved over it', async (_, answer) => {
    const { client } = recorded(() => answer);
    for (const asking of [
      client.getDictionary('b', 't'),
      client.putDictionary('b', 't', ['Ada']),
      client.addDictionaryTerm('b', 't', 'Ada'),
      client.writingProfile('b', 't'),
    ]) {
      await expect(asking).rejects.toThrow('network error');
    }
  });

  it('takes no text of somebody on the way for the word that a change was made', async () => {
    const { client } = recorded(() => parseJson('OK'));
    for (const changing of [
      client.createPersona('b', 't', 'Max', ''),
      client.putWritingProfile('b', 't', { about: 'me' }),
      client.noteUpdate('b', 't', 'n1', {}),
      client.noteDelete('b', 't', 'n1'),
    ]) {
      await expect(changing).rejects.toThrow('network error');
    }
    const service = recorded(() => parseJson('{"detail":"Deleted."}'));
    await service.client.accountDelete('b', 't');
  });

  it('gives a long recording more time, and builds the forms in the order the service reads', async () => {
    const { client, asked } = recorded();
    await client.dictate('b', 't', new Uint8Array(1_000_000), { outputLanguage: 'hye', role: 'r1' });
    await client.voiceEnroll('b', 't', new Uint8Array(3), { language: 'auto' });
    await client.supportAttach('b', 't', { bytes: new Uint8Array(3), name: 'a.png', mime: 'image/png' });
    expect(asked[0]?.options.timeoutMs).toBe(330_000);
    expect(partsOf(asked[0]?.options)).toEqual([
      ['audio', 'clip.webm audio/webm'],
      ['private', 'false'],
      ['tone', 'none'],
      ['audience', 'none'],
      ['role', 'r1'],
      ['source_language', 'auto'],
      ['output_language', 'hye'],
    ]);
    expect(partsOf(asked[1]?.options)).toEqual([
      ['audio', 'voice.webm audio/webm'],
      ['consent', 'true'],
    ]);
    expect(partsOf(asked[2]?.options)).toEqual([
      ['text', ''],
      ['file', 'a.png image/png'],
    ]);
  });

  it('never shows the held token when signing in', async () => {
    const { client, asked } = recorded();
    await client.login('b', 'a@b.c', 'pw');
    await client.googleDesktop('b', { code: 'c', verifier: 'v', redirectUri: 'http://127.0.0.1:1' });
    expect(asked.map(({ options }) => options)).toEqual([
      { json: { email: 'a@b.c', password: 'pw' } },
      { json: { code: 'c', code_verifier: 'v', redirect_uri: 'http://127.0.0.1:1' } },
    ]);
  });
});

it('leaves out the written language that means no translation', () => {
  expect(
    dictateFields({ isPrivate: true, outputLanguage: 'hy', sourceLanguage: 'hy', agent: { agent_call: '1' } }),
  ).toEqual({
    private: 'true',
    tone: 'none',
    audience: 'none',
    source_language: 'hy',
    agent_call: '1',
  });
});

describe('healthz', () => {
  const failWith = (failure: Error) => () => {
    throw failure;
  };
  it.each([
    ['well', () => ({ status: 'ok' }), true, 1],
    ['refusing', failWith(new ApiError(503, 'HTTP 503')), false, 1],
    ['silent', failWith(new Error('network error')), false, 2],
    ['somebody else', () => ({ detail: '<html>' }), false, 2],
  ])('of a service that is %s', async (_, answer, healthy, tries) => {
    const { client, asked } = recorded(answer);
    expect(await client.healthz('b')).toBe(healthy);
    expect(asked).toHaveLength(tries);
  });
});
