import { html, nothing } from 'lit-html';
import type { Voice } from '../../shared/voice';
import type { TextKey } from '../../texts';
import type { Engine } from '../engine/engine';
import { icon } from '../kit/icon';

const HEADINGS: Partial<Record<string, [title: TextKey, note: TextKey]>> = {
  own: ['vmsgGroupOwn', 'vmsgGroupOwnNote'],
  elevenlabs: ['vmsgGroupEleven', 'vmsgGroupElevenNote'],
  gemini: ['vmsgGroupGemini', 'vmsgGroupGeminiNote'],
};

/** The voices to choose from. `picked` runs when the window has the new one. */
export function createVoiceRows({ language: { text }, records: { voices } }: Engine, picked: () => void) {
  function pick(id: string) {
    voices.selectVoice(id);
    picked();
  }

  const row = ({ id }: Voice, about: string | undefined) => {
    const isOn = id === voices.voiceCatalogue()?.selected;
    return html`
      <button class="opt vx-voice ${isOn ? 'is-on' : ''}" aria-pressed=${isOn} @click=${() => pick(id)}>
        ${voices.voiceLabel(id)}${about ? html`<span class="count">${about}</span>` : nothing}${icon('check', 'sm tick')}
      </button>`;
  };
  const toneAfterDot = ({ tone }: Voice) => (tone ? `· ${tone}` : '');

  return {
    /** One after the other, for a narrow place. */
    plain: () => voices.voiceGroups().flatMap((group) => group.voices.map((voice) => row(voice, toneAfterDot(voice)))),
    /** By their makers. */
    grouped() {
      const groups = voices.voiceGroups();
      if (groups.length === 0) {
        return html`<p class="vx-none">${text('genericError')} <button class="link" @click=${voices.loadVoices}>${text('genericRetry')}</button></p>`;
      }
      return groups.map((group) => {
        const heading = HEADINGS[group.provider];
        return html`
          ${heading ? html`<h3>${text(heading[0])}</h3><p class="ss">${text(heading[1])}</p>` : nothing}
          ${group.voices.map((voice) => row(voice, group.provider === 'own' ? '' : voice.tone))}`;
      });
    },
  };
}
