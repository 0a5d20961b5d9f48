import { mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import type { AgentSpeech } from '../shared/agents';
import { agentSentences, createAgentVoice } from './voice';

it.each([
  ['Done. Ok!', ['Done. Ok!']],
  [
    'It costs 3.50 at murvo.example. Shall I\nbuy it? Say “yes.” Then I will.',
    ['It costs 3.50 at murvo.example.', 'Shall I buy it? Say “yes.”', 'Then I will.'],
  ],
  [
    'Wir treffen Dr. Käthe Wolf am 27. März, z. B. um zehn. Passt das für Sie?',
    ['Wir treffen Dr. Käthe Wolf am 27. März, z. B. um zehn.', 'Passt das für Sie?'],
  ],
  ['好的。我明天早上九点提醒你去开会。', ['好的。', '我明天早上九点提醒你去开会。']],
  ['…', ['…']],
  [' \n ', []],
])('%j is spoken piece by piece', (text, sentences) => {
  expect(agentSentences(text)).toEqual(sentences);
});

it.each([
  [580, [580, 419]],
  [150, [600, 400]],
])('a sentence without an end is cut at a blank near its limit: %i', (blank, lengths) => {
  const sentence = `${'a'.repeat(blank)} ${'b'.repeat(999 - blank)}`;
  expect(agentSentences(sentence).map(({ length }) => length)).toEqual(lengths);
});

const THREE = 'The first sentence. The second sentence. The third sentence.';

function start(voice: (sentence: string) => Promise<Uint8Array | string>, speaksItself = false) {
  const userData = mkdtempSync(path.join(tmpdir(), 'voice-'));
  const sent: AgentSpeech[] = [];
  const made = createAgentVoice({
    logger: { warn() {} },
    userData,
    voice,
    speakToFile: async () => speaksItself,
    ensureRecorderWindow: async () => true,
    send: (push, item) => void (push === 'agent-speak' && sent.push(item as AgentSpeech)),
  });
  const files = () => readdirSync(path.join(userData, 'agent-voice'), { recursive: true });
  return { ...made, sent, files };
}
const answer = { turnId: 't1', text: THREE, language: 'en' };

it('an answer is voiced ahead of the playing, and over once the page has played it', async () => {
  const { speak, played, sent } = start(async (sentence) => Buffer.from(sentence));
  let isOver = false;
  const over = speak(answer).then(() => {
    isOver = true;
  });
  await vi.waitFor(() => expect(sent).toHaveLength(3));
  expect(sent.map(({ file = '', last }) => [readFileSync(file, 'utf8'), last])).toEqual([
    ['The first sentence.', false],
    ['The second sentence.', false],
    ['The third sentence.', true],
  ]);
  played(0);
  expect(isOver).toBe(false);
  played(1);
  await over;
});

it.each([
  [false, { text: 'The second sentence. The third sentence.', language: 'en', reason: 'busy' }],
  [true, { file: expect.stringMatching(/answer-1\.wav$/) }],
])('this computer says the rest when the agent’s voice fails', async (speaksItself, rest) => {
  const voice = vi.fn(async (sentence: string) => {
    if (sentence.includes('second')) throw new Error('network error');
    return new Uint8Array(3);
  });
  const { speak, sent } = start(voice, speaksItself);
  void speak(answer);
  await vi.waitFor(() => expect(sent).toHaveLength(2));
  expect(sent[1]).toEqual({ turnId: 't1', gen: 1, last: true, ...rest });
  expect(voice).toHaveBeenCalledTimes(2);
});

it('a newer answer and a stop end the one before', async () => {
  const { speak, stop, sent, files } = start(async (sentence) => Buffer.from(sentence));
  const first = speak(answer);
  await vi.waitFor(() => expect(sent).toHaveLength(3));
  const second = speak({ ...answer, text: 'Something else.' });
  await first;
  await vi.waitFor(() => expect(sent).toHaveLength(4));
  expect(files()).toContain(path.join('2', 'answer-0.mp3'));
  stop();
  await second;
  expect(sent).toHaveLength(4);
  await vi.waitFor(() => expect(files()).toEqual([]));
});
