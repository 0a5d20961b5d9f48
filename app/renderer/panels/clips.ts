import { html, type TemplateResult } from 'lit-html';
import { soundAddress } from '../../shared/sound-address';
import type { Engine } from '../engine/engine';
import { ask } from '../kit/ask';
import { secondsLabel } from '../kit/day';
import { icon } from '../kit/icon';

/** A text read aloud, as a file of this computer. */
export interface Clip {
  file: string;
  /** 0 when it can't be told. */
  seconds: number;
  /** Whose voice speaks, where that is known. */
  voice?: string | undefined;
}

export function measure({ file, voice }: Omit<Clip, 'seconds'>): Promise<Clip> {
  const sound = new Audio(soundAddress(file));
  return new Promise((resolve) => {
    sound.onloadedmetadata = () =>
      resolve({ file, voice, seconds: Number.isFinite(sound.duration) ? sound.duration : 0 });
    sound.onerror = () => resolve({ file, voice, seconds: 0 });
  });
}

/** Plays one clip at a time. `changed` runs when it has begun to play, or ended. */
export function createPlayer({ language, showNotice }: Engine, changed: () => void) {
  let playing: HTMLAudioElement | null = null;

  function stop() {
    const stopped = playing;
    if (!stopped) return;
    playing = null;
    stopped.pause();
    changed();
  }

  function play(file: string) {
    const mine = new Audio(soundAddress(file));
    playing = mine;
    mine.onended = stop;
    mine.play().catch(() => {
      // A stop refuses the start that it interrupts, too.
      if (playing !== mine) return;
      stop();
      showNotice(language.text('vmsgFailed'), true);
    });
    changed();
  }

  return {
    isPlaying: () => playing !== null,
    stop,
    toggle: (file: string) => (playing ? stop() : play(file)),
  };
}

/** "0:07 · in your voice" */
export function clipLine({ language, records }: Engine, { seconds, voice }: Clip): string {
  const length = secondsLabel(seconds);
  const speaker = records.voices.voiceCatalogue()?.voices?.find(({ id }) => id === voice);
  if (speaker?.provider === 'own') return language.text('vmsgDurationMeta').replace('%1$s', length);
  return speaker ? `${length} · ${speaker.name}` : length;
}

/** Opens the folder with the clip selected. */
export async function showFile({ api, language, showNotice }: Engine, { file }: Clip): Promise<void> {
  const answer = await ask(() => api.voiceSave(file));
  showNotice(language.text(answer?.ok ? 'vmsgSaved' : 'vmsgFailed'), !answer?.ok);
}

/** A finished clip, to be heard before it goes anywhere; `action` is what comes next. */
export function clipView(engine: Engine, player: ReturnType<typeof createPlayer>, clip: Clip, action: TemplateResult) {
  const { text } = engine.language;
  const isPlaying = player.isPlaying();
  return html`
    <div class="clip">
      <button class="play" aria-label=${text(isPlaying ? 'vmsgPause' : 'vmsgPlay')} @click=${() => player.toggle(clip.file)}>
        ${icon(isPlaying ? 'pause' : 'play')}
      </button>
      <span class="grow">
        <b>${text('vmsgPlayerReady')}</b>
        <small class="num">${clipLine(engine, clip)}</small>
      </span>
      ${action}
    </div>`;
}
