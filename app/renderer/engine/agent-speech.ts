import type { AgentSpeech } from '../../shared/agents';
import type { MurvoBridge } from '../../shared/channels';
import { soundAddress } from '../../shared/sound-address';

export interface AgentSpeechPorts {
  api: Pick<MurvoBridge, 'onAgentSpeak' | 'onAgentSpeakStop' | 'onAgentInsert' | 'agentSpeakDone'>;
  /** A text that the window alone has. */
  showText(text: string): void;
  /** Both play until `ended` is called, and give what stops them. */
  playFile(address: string, ended: () => void): () => void;
  sayText(text: string, language: string | null, ended: () => void): () => void;
}

export function playFile(address: string, ended: () => void): () => void {
  const audio = new Audio(address);
  audio.onended = ended;
  audio.onerror = ended;
  // A stop refuses the start that it interrupts, too; `ended` is for one that has no sound.
  audio.play().catch(ended);
  return () => audio.pause();
}

export function sayText(text: string, language: string | null, ended: () => void): () => void {
  const utterance = new SpeechSynthesisUtterance(text);
  if (language) utterance.lang = language;
  utterance.onend = ended;
  utterance.onerror = ended;
  speechSynthesis.speak(utterance);
  return () => speechSynthesis.cancel();
}

/** Reads an agent's answer aloud, sentence by sentence, and takes the text that an agent wrote for this window. */
export function wireAgentSpeech({ api, showText, playFile, sayText }: AgentSpeechPorts): void {
  let queue: AgentSpeech[] = [];
  let playing: { item: AgentSpeech; stop(): void } | null = null;

  function next() {
    const item = queue.shift();
    if (!item) return;
    const current = { item, stop: () => {} };
    playing = current;
    const ended = () => {
      // One that was stopped says nothing more, and nobody ends twice.
      if (playing !== current) return;
      playing = null;
      if (item.last) api.agentSpeakDone(item.gen ?? 0);
      next();
    };
    try {
      if (item.file) current.stop = playFile(soundAddress(item.file), ended);
      else if (item.text) current.stop = sayText(item.text, item.language ?? null, ended);
      else ended();
    } catch {
      ended();
    }
  }

  api.onAgentSpeak((item) => {
    queue.push(item);
    if (!playing) next();
  });
  api.onAgentSpeakStop(() => {
    const stopped = playing;
    queue = [];
    playing = null;
    stopped?.stop();
  });
  api.onAgentInsert(({ text }) => {
    if (text?.trim()) showText(text);
  });
}
