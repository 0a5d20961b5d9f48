import type { MurvoBridge } from '../../shared/channels';
import type { Bytes } from '../../shared/channels/define';
import type { OwnVoiceStatus, Voice, VoiceCatalogue, VoiceClip } from '../../shared/voice';
import { createAnnouncer } from '../kit/announcer';
import { type Ask, NO_ANSWER } from './asking';
import type { FindText } from './trade-names';
import { createTurns } from './turns';
import type { createVoicedTexts } from './voiced-texts';

export interface VoicesPorts {
  api: Pick<
    MurvoBridge,
    'voiceStatus' | 'voiceCatalogue' | 'voiceSelect' | 'voiceEnroll' | 'voiceDelete' | 'voiceSay' | 'voiceAudio'
  >;
  ask: Ask;
  findText: FindText;
  voicedTexts: Pick<ReturnType<typeof createVoicedTexts>, 'voiced' | 'says'>;
}

export type Voices = ReturnType<typeof createVoices>;

export interface ClipRequest {
  text: string;
  /** What the text is written in. */
  language?: string;
  historyId?: string;
  /** The text that the journal has of the entry, when `text` may be another one. */
  storedText?: string;
  /** In another voice, or once more. */
  force?: boolean;
}

/** `voice`: who speaks, where that is known. */
export type SpokenClip = VoiceClip & { voice?: string | undefined };

export type Enrolled =
  { ok: true } | { ok: false; why?: 'no consent' | 'too short'; message?: string; status?: number };

/** A shorter recording is no sample of a voice. */
const SAMPLE_LEAST_BYTES = 24_000;
const GROUPS = ['own', 'elevenlabs', 'gemini'];

/**
 * The voices that can read a text aloud, the person's own among them, and the clips that they make.
 *
 * On arriving at a screen: `loadVoices()`. A picked voice shows at once, and every clip is made in it. The sample of the person's
 * own voice is recorded by the screen; whether it may go out is decided here, when it does.
 */
export function createVoices({ api, ask, findText, voicedTexts }: VoicesPorts) {
  const changed = createAnnouncer('voices');
  const inTurn = createTurns();
  let voiceCatalogue: VoiceCatalogue | null = null;
  let voiceStatusNow: OwnVoiceStatus | null = null;
  let voiceEnrollConsent = false;
  let voiceEnrollBusy = false;
  let firstCatalogue: Promise<void> | null = null;

  const voices = (): readonly Voice[] => voiceCatalogue?.voices ?? [];
  const find = (id: string | undefined) => voices().find((voice) => voice.id === id);

  async function loadCatalogue() {
    const before = voiceCatalogue?.selected;
    const told = await ask(() => api.voiceCatalogue(), null);
    const selected = voiceCatalogue?.selected;
    // A voice that was picked meanwhile is newer than the answer.
    if (told) voiceCatalogue = selected === before ? told : { ...told, selected };
    changed.tell();
  }
  /** Read once, however many ask. */
  async function knowCatalogue() {
    if (voiceCatalogue) return;
    firstCatalogue ??= loadCatalogue().finally(() => {
      firstCatalogue = null;
    });
    await firstCatalogue;
  }

  return {
    voiceCatalogue: () => voiceCatalogue,
    voiceStatusNow: () => voiceStatusNow,
    onChange: changed.hear,
    /** The catalogue is read once, the state of the own voice each time. */
    async loadVoices(): Promise<void> {
      const catalogue = knowCatalogue();
      const told = await inTurn('own', () => ask(() => api.voiceStatus(), null));
      voiceStatusNow = told ?? voiceStatusNow;
      await catalogue;
      changed.tell();
    },

    /** Those of one maker together, the person's own first; makers without a heading come last. */
    voiceGroups(): { provider: string; voices: readonly Voice[] }[] {
      const known = GROUPS.map((provider) => ({
        provider,
        voices: voices().filter((one) => one.provider === provider),
      }));
      const others = { provider: '', voices: voices().filter(({ provider }) => !GROUPS.includes(provider)) };
      return [...known, others].filter((group) => group.voices.length > 0);
    },
    voiceName: (id: string) => find(id)?.name ?? '',
    voiceLabel(id: string | undefined): string {
      const voice = find(id);
      if (!voice) return findText('vmsgSpeakerUnknown');
      return voice.provider === 'own' ? findText('vmsgVoiceMine') : voice.name;
    },
    /** The pick holds in this window also when the service could not be told: it goes out with each clip. */
    async selectVoice(id: string): Promise<void> {
      voiceCatalogue = { ...voiceCatalogue, selected: id };
      changed.tell();
      const answer = await inTurn('pick', () => ask(() => api.voiceSelect(id)));
      if (!answer?.ok || voiceCatalogue.selected !== id) return;
      voiceCatalogue = answer.catalogue;
      changed.tell();
    },

    /** There is an own voice that can speak. */
    hasOwnVoice: () =>
      voiceStatusNow?.ready === true || voiceStatusNow?.enrolled === true || voiceStatusNow?.state === 'ready',
    hasConsent: () => voiceEnrollConsent,
    setConsent(yes: boolean) {
      voiceEnrollConsent = yes;
      changed.tell();
    },
    /** The service makes a voice of the sample. */
    isBuilding: () => voiceEnrollBusy,
    /** Consent was given for the voice that is to be replaced. */
    recordAgain() {
      voiceStatusNow = { ...voiceStatusNow, enrolled: false };
      voiceEnrollConsent = true;
      changed.tell();
    },
    async enrollVoice(sample: Bytes, language: string | null): Promise<Enrolled> {
      // It can be withdrawn while the recording runs.
      if (!voiceEnrollConsent) return { ok: false, why: 'no consent' };
      if (sample.byteLength < SAMPLE_LEAST_BYTES) return { ok: false, why: 'too short' };
      voiceEnrollBusy = true;
      changed.tell();
      const answer = await inTurn('own', () => ask(() => api.voiceEnroll(sample, language)));
      voiceEnrollBusy = false;
      if (answer?.ok) {
        voiceStatusNow = answer.status ?? voiceStatusNow;
        await loadCatalogue();
      }
      changed.tell();
      return answer?.ok ? { ok: true } : (answer ?? NO_ANSWER);
    },
    async deleteOwnVoice(): Promise<Enrolled> {
      const answer = await inTurn('own', () => ask(() => api.voiceDelete()));
      if (!answer?.ok) return answer ?? NO_ANSWER;
      voiceStatusNow = answer.status ?? { enrolled: false };
      voiceEnrollConsent = false;
      // The service picks another one when it was this that spoke.
      await loadCatalogue();
      return { ok: true };
    },

    /** The clip that the service has of an entry, as long as it says what the text says; else a new one. */
    async makeClip({
      text,
      language,
      historyId = '',
      storedText = text,
      force = false,
    }: ClipRequest): Promise<SpokenClip> {
      const words = text.trim();
      if (historyId && !force && (voicedTexts.says(historyId, words) ?? storedText.trim() === words)) {
        const kept = await ask(() => api.voiceAudio(historyId));
        if (kept?.ok && kept.file) {
          // A correction on another device shows from now on.
          voicedTexts.voiced(historyId, words);
          return kept;
        }
      }
      await knowCatalogue();
      const voice = voiceCatalogue?.selected;
      const options = { ...(language && { language }), ...(voice && { voice }), ...(historyId && { historyId }) };
      const clip = (await ask(() => api.voiceSay(words, options))) ?? { ok: false };
      if (!clip.ok) return clip;
      // One from earlier in this run: the service may have made another since.
      if (historyId && !clip.cached) voicedTexts.voiced(historyId, words);
      return { ...clip, voice };
    },
  };
}
