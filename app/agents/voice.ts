import { rmSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import { reasonOf } from '../core/errors';
import { makePrivateFolder } from '../core/files';
import type { Logger } from '../core/logger';
import type { AgentSpeech } from '../shared/agents';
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

export type AgentVoice = ReturnType<typeof createAgentVoice>;

const SENTENCE_MAX = 600;
const CUT_AFTER = 200;
const SCRAP = 12;
const HEARD_CAP_MS = 5 * 60_000;

/** A point inside a number or an address ends nothing. */
const SENTENCE = /.+?(?:[.!?…]+["'»”)\]]*(?=\s|$)|[。！？]+["'»”)\]]*|$)/gsu;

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

  function makeFolder(): boolean {
    try {
      rmSync(folder, { recursive: true, force: true });
      makePrivateFolder(folder);
      return true;
    } catch (failure) {
      logger.warn(`agent voice: no folder (${reasonOf(failure)})`);
      return false;
    }
  }

  function voiced(sentence: string, number: number, turnId: string, language: string | null) {
    return ports.voice(sentence, turnId, language).catch((failure) => {
      logger.warn(`agent voice: sentence ${number} not voiced (${reasonOf(failure)})`);
      return 'busy';
    });
  }

  return {
    /** Until it was heard, stopped, or given up. */
    async speak({ turnId, text, language }: { turnId: string; text: string; language: string | null }): Promise<void> {
      newest += 1;
      wait?.end();
      const gen = newest;
      const sentences = agentSentences(text);
      if (sentences.length === 0 || !makeFolder() || !(await ports.ensureRecorderWindow())) return;

      for (const [index, sentence] of sentences.entries()) {
        if (gen !== newest) return;
        const voice = await voiced(sentence, index + 1, turnId, language);
        const fileAs = (kind: string) => path.join(folder, `answer-${index}.${kind}`);
        let item: AgentSpeech;
        if (typeof voice !== 'string') {
          if (gen === newest) await writeFile(fileAs('mp3'), voice, { mode: 0o600 });
          item = { file: fileAs('mp3'), last: index === sentences.length - 1 };
        } else {
          const rest = sentences.slice(index).join(' ');
          const isSpoken = gen === newest && (await ports.speakToFile(rest, language, fileAs('wav')));
          item = { ...(isSpoken ? { file: fileAs('wav') } : { text: rest, language, reason: voice }), last: true };
        }
        if (gen !== newest) return;
        const isHeard = item.last && heard(gen);
        ports.send('agent-speak', { turnId, ...item, gen });
        if (isHeard) return isHeard;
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
