import path from 'node:path';
import type { Agents } from '../agents';
import { reasonOf } from '../core/errors';
import { makePrivateFolder } from '../core/files';
import type { Logger } from '../core/logger';
import type { PlatformAdapter } from '../platform/contract';
import type { AccountState } from '../shared/account';
import type { MainPushes } from '../shared/channels';
import type { PillState } from '../shared/pill';
import type { Take } from './take';
import { until } from './until';

export interface AgentHandoffPorts {
  logger: Pick<Logger, 'warn'>;
  agents: Agents;
  platform: Pick<PlatformAdapter, 'frontmostAppId' | 'focusedAppId' | 'focusedWindowClass'>;
  session: { token(): string | null; email(): string | null };
  recordingActive(): boolean;
  hudLastState(): PillState;
  /** The dictations' own pastes: how many are in flight, and when the last chord was sent. */
  autoPasteBusy(): number;
  pastedAt(): number;
  send(push: 'agent-speak-stop', payload: MainPushes['agent-speak-stop']): void;
  userData: string;
}

export type AgentHandoff = ReturnType<typeof createAgentHandoff>;

const DICTATED_APP_FRESH_MS = 15_000;
/** Past the moment when the person's own clip comes back. */
const AGENT_INSERT_AFTER_PASTE_MS = 1400;
const AGENT_SPEECH_HEARD_CAP_MS = 5 * 60_000;

/** What the agents and the person's dictations have to know of each other. */
export function createAgentHandoff(ports: AgentHandoffPorts) {
  const { logger, agents, platform } = ports;
  let dictatedAppNote: { at: number; app: Promise<string> } | null = null;
  let agentSpeechGen = 0;
  let agentSpeechWait: { gen: number; done(): void } | null = null;

  const agentsEnabled = () => agents.agentClientInst()?.snapshot().enabled === true;
  /** What is spoken in the person's own voice never goes to an agent. */
  const agentEligible = (options: { voice?: boolean }) => agentsEnabled() && options.voice !== true;

  /** Empty where the system does not say. */
  async function focusedAppNow(): Promise<string> {
    try {
      return await (platform.frontmostAppId?.() ?? platform.focusedAppId?.() ?? platform.focusedWindowClass());
    } catch {
      return '';
    }
  }

  function agentInsertBlocked(): boolean {
    const pastedAt = ports.pastedAt();
    return (
      ports.recordingActive() ||
      ['recording', 'processing'].includes(ports.hudLastState()) ||
      ports.autoPasteBusy() > 0 ||
      (pastedAt !== 0 && Date.now() - pastedAt < AGENT_INSERT_AFTER_PASTE_MS)
    );
  }

  return {
    agentsEnabled,
    agentEligible,
    /** An older service would have every answer inserted. */
    localAgentEligible: (options: { voice?: boolean }) =>
      agentEligible(options) && agents.agentClientInst()?.snapshot().callNames === true,
    focusedAppNow,

    /** The agent's card takes over from here. */
    settle(take: Take): void {
      agents.settleForAgent(take);
      take.phase = 'over';
    },

    noteDictatedApp(): void {
      dictatedAppNote = agentsEnabled() ? { at: Date.now(), app: focusedAppNow() } : null;
    },
    /** Where the recording that has just arrived was made. */
    claimDictatedApp(): Promise<string> | null {
      if (!agentsEnabled()) return null;
      const note = dictatedAppNote;
      dictatedAppNote = null;
      return note && Date.now() - note.at < DICTATED_APP_FRESH_MS ? note.app : focusedAppNow();
    },

    agentInsertBlocked,
    /** An agent's text never lands in the middle of the person's own. */
    whenQuietForAgentInsert: () => until(() => !agentInsertBlocked()),

    agentsFollowState(next: AccountState): void {
      try {
        if (next === 'main' && ports.session.token()) agents.agents()?.start(ports.session.email() ?? '');
        else if (next === 'auth') agents.agentClientInst()?.stop();
      } catch (failure) {
        logger.warn(`agents: ${reasonOf(failure)}`);
      }
    },
    /** Nothing of this account's agents stays for the next. */
    agentsSignedOut(): void {
      const client = agents.agentClientInst();
      if (!client) return;
      agents.agentDeskInst()?.reset();
      client.stop({ forget: true });
    },

    /** Starts a spoken answer; any other stops at its next step. */
    newAgentSpeech(): { gen: number; isCurrent(): boolean } {
      agentSpeechGen += 1;
      const gen = agentSpeechGen;
      return { gen, isCurrent: () => gen === agentSpeechGen };
    },
    /** For the sentences of the answer that is being spoken. */
    agentVoiceDir(): string {
      const folder = path.join(ports.userData, 'agent-voice');
      makePrivateFolder(folder);
      return folder;
    },
    /** Until the window has played the answer of that number, or something has stopped it. */
    agentSpeechHeard(gen: number): Promise<void> {
      agentSpeechWait?.done();
      return new Promise((resolve) => {
        const done = () => {
          clearTimeout(cap);
          if (agentSpeechWait?.done === done) agentSpeechWait = null;
          resolve();
        };
        const cap = setTimeout(done, AGENT_SPEECH_HEARD_CAP_MS);
        agentSpeechWait = { gen, done };
      });
    },
    agentSpeechPlayed(gen: unknown): void {
      if (agentSpeechWait?.gen === Number(gen)) agentSpeechWait.done();
    },
    stopAgentSpeech(): void {
      agentSpeechGen += 1;
      agentSpeechWait?.done();
      ports.send('agent-speak-stop', {});
    },
  };
}
