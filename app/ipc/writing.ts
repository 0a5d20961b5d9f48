import { quietly } from '../core/background';
import { isRecord } from '../core/records';
import type { AutoPaste } from '../insertion/auto-paste';
import type { ApiClient } from '../service/api-client';
import type { RequestHandlers } from '../shared/channels';
import type { Settings } from '../shared/settings';
import type { AccountRequest } from './account-request';
import { text, trimmed } from './clean';

export interface WritingPorts {
  accountRequest: AccountRequest;
  apiClient: Pick<ApiClient, 'rewrite' | 'enrich' | 'solve'>;
  settings(): Settings;
  account: { accountCanAct(): boolean; refreshAccount(): Promise<void> };
  autoPaste: AutoPaste['autoPaste'];
  rememberLangPair(from: string, to: string): void;
}

const list = <Item>(value: unknown): Item[] => (Array.isArray(value) ? value : []);

/** Texts that the service writes anew, without any speech. */
export function writingHandlers(ports: WritingPorts): Pick<RequestHandlers, 'rewrite-text' | 'restyle' | 'assist'> {
  const { accountRequest, apiClient, settings, account } = ports;

  /** Asked before the text is looked at. */
  function refusal(asked: string): { ok: false; message: string } | null {
    if (!account.accountCanAct()) return { ok: false, message: 'not signed in' };
    return asked ? null : { ok: false, message: 'empty' };
  }

  /** A pair of languages counts once something was written with it, not when it was picked. */
  function counted(from: string, to: string): void {
    ports.rememberLangPair(from, to);
    quietly(account.refreshAccount);
  }

  return {
    'rewrite-text': async (asked) => {
      const given = trimmed(asked.text);
      const refused = refusal(given);
      if (refused) return refused;
      const { sourceLanguage, defaultOutputLanguage, defaultTone, defaultAudience, defaultRole } = settings();
      const request = {
        text: given,
        // The service reads a missing one as Armenian, not as detection.
        source_language: sourceLanguage || 'auto',
        output_language: defaultOutputLanguage || null,
        tone: defaultTone || 'none',
        audience: defaultAudience || 'none',
        role: defaultRole || null,
      };
      return accountRequest(
        async (base, token) => {
          const written = textOf(await apiClient.rewrite(base, token, request));
          if (written.trim()) {
            await ports.autoPaste(written);
            counted(sourceLanguage, defaultOutputLanguage);
          }
          return { ok: true, text: written };
        },
        { failed: 'rewrite failed', signsOut: false },
      );
    },

    /** Never inserted: the person is looking at it and still choosing. */
    restyle: async (asked) => {
      const given = trimmed(asked.text);
      const refused = refusal(given);
      if (refused) return refused;
      const [source, output] = [text(asked.sourceLanguage), text(asked.outputLanguage)];
      const request = {
        text: given,
        source_language: source || settings().sourceLanguage || 'auto',
        output_language: 'outputLanguage' in asked ? output : settings().defaultOutputLanguage || null,
        tone: text(asked.tone) || 'none',
        audience: text(asked.audience) || 'none',
        role: text(asked.role) || null,
      };
      return accountRequest(
        async (base, token) => {
          const answer = await apiClient.rewrite(base, token, request);
          const written = textOf(answer);
          if (written.trim()) counted(source, output);
          const { corrected_text: corrected, role_applied: roleApplied } = isRecord(answer) ? answer : {};
          return {
            ok: true,
            text: written,
            corrected: text(corrected),
            roleApplied: typeof roleApplied === 'boolean' ? roleApplied : null,
          };
        },
        { failed: 'restyle failed', signsOut: false },
      );
    },

    assist: async ({ mode, text: asked }) => {
      const given = trimmed(asked);
      const refused = refusal(given);
      if (refused) return refused;
      const { sourceLanguage, defaultOutputLanguage } = settings();
      const request = {
        text: given,
        source_language: sourceLanguage || 'auto',
        target_language: defaultOutputLanguage || null,
      };
      return accountRequest<{ ok: true; plan?: string; messages?: string[]; variants?: string[] }>(
        async (base, token) => {
          const solves = mode === 'solve';
          const answer = await apiClient[solves ? 'solve' : 'enrich'](base, token, request);
          const { plan, messages, variants } = isRecord(answer) ? answer : {};
          if (solves) return { ok: true, plan: text(plan), messages: list(messages) };
          return { ok: true, variants: list(variants) };
        },
        { failed: 'assist failed', signsOut: false },
      );
    },
  };
}

const textOf = (answer: unknown): string => (isRecord(answer) ? text(answer.final_text) || text(answer.text) : '');
