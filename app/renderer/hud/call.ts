import type { HudBridge } from '../../shared/channels';
import type { PillVerbs, VerbName } from '../../shared/verbs';

export type Call = <Name extends VerbName>(
  verb: Name,
  payload?: PillVerbs[Name]['payload'],
) => Promise<PillVerbs[Name]['reply']>;

/** Everything that the pill does goes through here. A broken bridge is a refusal, never a failure. */
export const createCall =
  (hud: Pick<HudBridge, 'call'>): Call =>
  async (verb, payload) => {
    try {
      return await hud.call(verb, payload);
    } catch (failure) {
      return { ok: false, error: failure instanceof Error ? failure.message : String(failure) };
    }
  };
