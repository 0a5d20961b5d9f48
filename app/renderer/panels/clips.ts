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
}

export function measure(file: string): Promise<Clip> {
  const sound = new Audio(soundAddress(file));
  return new Promise((resolve) => {
    sound.onloadedmetadata = () => resolve({ file, seconds: Number.isFinite(sound.duration) ? sound.duration : 0 });
    sound.onerror = () => resolve({ file, seconds: 0 });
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

/** Opens the folder with the clip selected. */
export async function showFile({ api, language, showNotice }: Engine, { file }: Clip): Promise<void> {
  const answer = await ask(() => api.voiceSave(file));
  showNotice(language.text(answer?.ok ? 'vmsgSaved' : 'vmsgFailed'), !answer?.ok);
}

/** A finished clip, to be heard before it goes anywhere; `action` is what comes next. */
export function clipView(
  text: Engine['language']['text'],
  player: ReturnType<typeof createPlayer>,
  { file, seconds }: Clip,
  action: TemplateResult,
) {
  const isPlaying = player.isPlaying();
  return html`
    <div class="clip">
      <button class="play" aria-label=${text(isPlaying ? 'vmsgPause' : 'vmsgPlay')} @click=${() => player.toggle(file)}>
        ${icon(isPlaying ? 'pause' : 'play')}
      </button>
      <span class="grow">
        <b>${text('vmsgPlayerReady')}</b>
        <small class="num">${text('vmsgDurationMeta').replace('%1$s', secondsLabel(seconds))}</small>
      </span>
      ${action}
    </div>`;
}
