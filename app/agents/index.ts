import path from 'node:path';
import type { Background } from '../core/background';
import type { Logger } from '../core/logger';
import { speakToFile } from '../platform/system-voice';
import type { AccountState } from '../shared/account';
import type { MainPushes } from '../shared/channels';
import { type CallNameMatch, createCallNames } from './call-name';
import { type AgentClientPorts, createAgentClient, type RelayClient } from './client';
import { type AgentDeskPorts, createAgentDesk, type AgentDesk as Desk } from './desk';
import { type AgentTake, type CardDisplayPorts, createCardDisplay } from './display';
import { createRoster, type Roster } from './roster';
import { openSavedAgents } from './saved';
import { type AgentVoicePorts, createAgentVoice } from './voice';

export type { CallNameMatch } from './call-name';
export type { ListenTake } from './listening';

export type AgentClient = Pick<RelayClient, 'start' | 'stop' | 'nudge'> & Pick<Roster, 'snapshot'>;
export type AgentDesk = Omit<Desk, 'onEvent'>;

export interface Agents {
  /** The way to them. */
  client: AgentClient;
  /** The card, and what it stands for. */
  desk: AgentDesk;
  /** Judges the words as they were heard; null: they are no request. */
  addressed(text: string): CallNameMatch | null;
  /** Lets the agent's card take the pill over. */
  settleForAgent(take: AgentTake): void;
  /** The page has read an answer to its end. */
  agentSpeechPlayed(gen: unknown): void;
}

export interface AgentsPorts
  extends Pick<AgentClientPorts, 'request' | 'fetchSound'>,
    Pick<
      AgentDeskPorts,
      | 'insertText'
      | 'sendUndo'
      | 'copyText'
      | 'focusedApp'
      | 'runsLines'
      | 'whenQuiet'
      | 'isMuted'
      | 'setMuted'
      | 'othersHear'
      | 'cancelListening'
    >,
    Pick<AgentVoicePorts, 'userData' | 'ensureRecorderWindow'>,
    Pick<CardDisplayPorts, 'pill' | 'recordingActive' | 'rest'> {
  logger: Logger;
  background: Background;
  accountState(): AccountState;
  beginRecording(): unknown;
  /** No key holds the recording that has just begun. */
  heldByAgent(): void;
  send<Push extends 'agent-state' | 'agent-insert' | 'agent-speak' | 'agent-speak-stop'>(
    push: Push,
    payload: MainPushes[Push],
  ): void;
}

/** The card says first what is being listened for. */
const LISTEN_AFTER_MS = 250;

/** A dictation that opens with a call name is a request, and its answer comes back to where the person is writing. */
export function createAgents(ports: AgentsPorts): Agents {
  const { logger, background, send } = ports;
  const callNames = createCallNames();
  const saved = openSavedAgents(path.join(ports.userData, 'agent-events.json'), logger);
  const roster = createRoster({ ...ports, saved, callNames });
  const client = createAgentClient({
    ...ports,
    saved,
    roster,
    onEvent: (event) => desk.onEvent(event),
    accountChanged: () => desk.reset(),
  });
  const voice = createAgentVoice({ ...ports, voice: client.voice, speakToFile });
  const display = createCardDisplay(ports);
  const desk = createAgentDesk({
    ...ports,
    client,
    roster,
    saved,
    publish: display.publish,
    windowInsert: (text) => send('agent-insert', { text }),
    speak: voice.speak,
    stopSpeaking: voice.stop,
    startListening() {
      setTimeout(() => {
        if (ports.recordingActive() || ports.accountState() !== 'main') return;
        background('listening for a request', ports.beginRecording);
        if (ports.recordingActive()) ports.heldByAgent();
      }, LISTEN_AFTER_MS);
    },
  });

  return {
    client: { ...client, snapshot: roster.snapshot },
    desk,
    addressed: (text) => callNames.addressed(text, roster.extras()),
    settleForAgent: display.settle,
    agentSpeechPlayed: voice.played,
  };
}
