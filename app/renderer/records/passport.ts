import type { MurvoBridge } from '../../shared/channels';
import { type Ask, NO_ANSWER } from './asking';

export interface PassportPorts {
  api: Pick<MurvoBridge, 'voicePassportExport' | 'voicePassportImport' | 'voiceForget'>;
  ask: Ask;
  /** Style, words and card are others now. */
  changed(): Promise<unknown>;
}

/** What was learned of the person's voice belongs to them: taken along, brought back, forgotten. */
export const createPassport = ({ api, ask, changed }: PassportPorts) => ({
  exportPassport: async () => (await ask(() => api.voicePassportExport())) ?? NO_ANSWER,
  /** Gives the answer once everything that came with the file is on view. */
  async importPassport() {
    const answer = await ask(() => api.voicePassportImport());
    if (answer?.ok) await changed();
    return answer ?? NO_ANSWER;
  },
  async forgetVoice() {
    const answer = await ask(() => api.voiceForget());
    if (answer?.ok) await changed();
    return answer ?? NO_ANSWER;
  },
});
