import { rmSync } from 'node:fs';
import { rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { quietly } from '../core/background';
import { reasonOf } from '../core/errors';
import { makePrivateFolder } from '../core/files';
import type { Logger } from '../core/logger';
import type { MainPushes } from '../shared/channels';
import type { RelayClient } from './client';

export interface AgentVoicePorts {
  logger: Pick<Logger, 'warn'>;
  userData: string;
  voice: RelayClient['voice'];
  /** Into a sound file, with the system's own voice. False: it has none for this language. */
  speakToFile(text: string, language: string | null, file: string): Promise<boolean>;
  /** The page that plays the sentences, built hidden when it is closed. */
  ensureRecorderWindow(): Promise<boolean>;
  send<Push extends 'agent-speak' | 'agent-speak-stop'>(push: Push, payload: MainPushes[Push]): void;
}

interface Answer {
  turnId: string;
  text: string;
  language: string | null;
}

const SENTENCE_MAX = 600;
const CUT_AFTER = 200;
const SCRAP = 12;
const HEARD_CAP_MS = 5 * 60_000;

/** A point inside a number or an address ends nothing, nor does one behind a number or a short form: "am 27. März", "Dr." */
const STOP = /(?:(?<!\d|(?<!\p{L})\p{L}{1,2})\.|[!?…])[.!?…]*/u.source;
const SENTENCE = new RegExp(`.+?(?:${STOP}["'»”)\\]]*(?=\\s|$)|[。！？]+["'»”)\\]]*|$)`, 'gsu');

/** What the voice says at a time, so that the first words are heard while the others are still being spoken. */
export function agentSentences(text: string): string[] {
  const sentences: string[] = [];
  for (const [found] of text.replace(/\s+/g, ' ').trim().matchAll(SENTENCE)) {
    let rest = found.trim();
    while (rest.length > SENTENCE_MAX) {
      const blank = rest.lastIndexOf(' ', SENTENCE_MAX);
      const end = blank > CUT_AFTER ? blank : SENTENCE_MAX;
      sentences.push(rest.slice(0, end));
      rest = rest.slice(end).trim();
    }
    const last = sentences.at(-1);
    if (last && rest.length < SCRAP && last.length + rest.length + 1 < SENTENCE_MAX) {
      sentences.splice(-1, 1, `${last} ${rest}`.trim());
    } else if (rest) sentences.push(rest);
  }
  return sentences;
}

/** Reads answers aloud, one at a time. The main window's page plays them. */
export function createAgentVoice(ports: AgentVoicePorts) {
  const { logger } = ports;
  const folder = path.join(ports.userData, 'agent-voice');
  /** Counts the answers and the stops: an older one says nothing more. */
  let newest = 0;
  let wait: { gen: number; end(): void } | null = null;

  /** Until the page has played the last sentence, or something stops it. */
  function heard(gen: number): Promise<void> {
    return new Promise((resolve) => {
      const end = () => {
        clearTimeout(cap);
        if (wait?.gen === gen) wait = null;
        resolve();
      };
      const cap = setTimeout(end, HEARD_CAP_MS);
      wait = { gen, end };
    });
  }

  /** None when there is no room for the sound. */
  function makeFolder(gen: number): string | null {
    const own = path.join(folder, String(gen));
    try {
      // An earlier run may have ended in the middle of an answer.
      rmSync(folder, { recursive: true, force: true });
      makePrivateFolder(own);
      return own;
    } catch (failure) {
      logger.warn(`agent voice: no folder (${reasonOf(failure)})`);
      return null;
    }
  }

  /** The next sentence, or all that is left when this computer has to say it itself. */
  async function voiced(sentences: string[], index: number, { turnId, language }: Answer, folder: string) {
    const voice = await ports.voice(sentences[index] ?? '', turnId, language).catch((failure) => {
      logger.warn(`agent voice: sentence ${index + 1} not voiced (${reasonOf(failure)})`);
      return 'busy';
    });
    if (typeof voice !== 'string') {
      const file = path.join(folder, `answer-${index}.mp3`);
      await writeFile(file, voice, { mode: 0o600 });
      return { file, last: index === sentences.length - 1 };
    }
    const text = sentences.slice(index).join(' ');
    const file = path.join(folder, `answer-${index}.wav`);
    const isSpoken = await ports.speakToFile(text, language, file);
    return isSpoken ? { file, last: true } : { text, language, reason: voice, last: true };
  }

  async function read(answer: Answer, gen: number, folder: string): Promise<void> {
    const sentences = agentSentences(answer.text);
    for (const index of sentences.keys()) {
      const item = await voiced(sentences, index, answer, folder);
      if (gen !== newest) return;
      const isHeard = item.last ? heard(gen) : null;
      ports.send('agent-speak', { turnId: answer.turnId, ...item, gen });
      if (isHeard) return isHeard;
    }
  }

  return {
    /** Until it was heard, stopped, or given up. */
    async speak(answer: Answer): Promise<void> {
      newest += 1;
      wait?.end();
      const gen = newest;
      const folder = makeFolder(gen);
      if (!folder || !(await ports.ensureRecorderWindow())) return;
      try {
        await read(answer, gen, folder);
      } finally {
        // What was said is nobody else's business.
        quietly(() => rm(folder, { recursive: true, force: true }));
      }
    },
    stop(): void {
      newest += 1;
      wait?.end();
      ports.send('agent-speak-stop', {});
    },
    /** The page has played the last sentence of this answer. */
    played(gen: unknown): void {
      if (wait?.gen === Number(gen)) wait.end();
    },
  };
}
