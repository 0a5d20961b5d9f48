import type { OwnVoiceStatus, VoiceCatalogue } from '../../shared/voice';
import type { TextKey } from '../../texts';
import { createAnnouncer } from '../kit/announcer';

export type Voices = ReturnType<typeof createVoices>;

/** The voices that can read a text, as the service told them last. */
export function createVoices(text: (key: TextKey) => string) {
  let voiceCatalogue: VoiceCatalogue | null = null;
  let voiceStatusNow: OwnVoiceStatus | null = null;
  const changed = createAnnouncer('voices');
  const find = (id: string) => voiceCatalogue?.voices?.find((voice) => voice.id === id);

  return {
    voiceCatalogue: () => voiceCatalogue,
    voiceStatusNow: () => voiceStatusNow,
    onChange: changed.hear,
    setCatalogue(next: VoiceCatalogue | null) {
      voiceCatalogue = next;
      changed.tell();
    },
    setStatus(next: OwnVoiceStatus | null) {
      voiceStatusNow = next;
      changed.tell();
    },
    voiceName: (id: string) => find(id)?.name ?? '',
    voiceLabel(id: string): string {
      const voice = find(id);
      if (!voice) return text('vmsgSpeakerUnknown');
      return voice.provider === 'own' ? text('vmsgVoiceMine') : voice.name;
    },
  };
}
