import { html, nothing, render } from 'lit-html';
import type { HistoryEntry } from '../../shared/journal';
import type { Engine } from '../engine/engine';
import { icon } from '../kit/icon';
import { writtenIn } from '../kit/languages';
import { latest } from '../kit/latest';
import { reasonOf } from '../kit/reason';
import { type Clip, clipLine, createPlayer, measure, showFile } from './clips';
import { refuse } from './refuse';
import { createVoiceRows } from './voice-rows';

export interface VoiceCardOptions {
  /** Read again for each clip. */
  text(): string;
  /** What it is written in. */
  language?: string;
  /** The journal entry it belongs to: a voice message may be there already. */
  historyId?: string;
  /** The text that the journal has of the entry. */
  storedText?: string;
}

/** For a dictation of the journal. Its text may be corrected while the card is on view. */
export function voiceOfEntry({ records: { journal } }: Engine, entry: HistoryEntry): VoiceCardOptions {
  const language = writtenIn(entry);
  return {
    text: () => journal.textOf(journal.find(entry.id) ?? entry),
    historyId: entry.id,
    storedText: entry.final_text,
    ...(language && { language }),
  };
}

/** Makes a voice message of a text right where that is shown, and gives what takes the card away. */
export function mountVoiceCard(engine: Engine, host: HTMLElement, options: VoiceCardOptions): () => void {
  const { language } = engine;
  const { text } = language;
  const { voices } = engine.records;
  const { text: words, ...entry } = options;
  const state = { clip: null as Clip | null, isMaking: false, failure: null as string | null, isPicking: false };
  const turn = latest();
  const player = createPlayer(engine, draw);
  const rows = createVoiceRows(engine, () => {
    state.isPicking = false;
    // The kept one speaks in the voice before.
    make({ force: true });
  });

  async function make({ force = false, isAsked = false } = {}) {
    if (!words().trim()) return;
    const isCurrent = turn();
    player.stop();
    Object.assign(state, { clip: null, isMaking: true, failure: null });
    draw();
    const answer = await voices.makeClip({ ...entry, text: words(), force });
    const clip = answer.ok ? await measure(answer) : null;
    if (!isCurrent()) return;
    Object.assign(state, { clip, isMaking: false });
    if (!answer.ok) {
      state.failure = reasonOf(answer, '');
      if (isAsked) refuse(engine, answer, 'vmsgFailed');
    }
    draw();
  }

  /** The file itself is dragged, by the main process. */
  function drag(event: Event) {
    event.preventDefault();
    if (state.clip) engine.api.dragFile(state.clip.file);
  }

  function headView() {
    const { clip, isMaking, failure } = state;
    const title = isMaking ? 'vmsgSpeaking' : failure === null ? 'vmsgPlayerReady' : 'vmsgFailed';
    const about = clip ? clipLine(engine, clip) : failure;
    const isPlaying = player.isPlaying();
    return html`
      <div class="vc-head ${isPlaying ? 'is-playing' : ''}" draggable=${clip !== null} @dragstart=${drag}>
        <button class="play is-lg ${isMaking ? 'is-busy' : ''}" ?disabled=${!clip} aria-label=${text(isPlaying ? 'vmsgPause' : 'vmsgPlay')}
          @click=${() => clip && player.toggle(clip.file)}>${icon(isPlaying ? 'pause' : 'play', 'lg')}</button>
        <span class="grow" role="status"><b class="vc-title">${text(title)}</b><small class="vc-meta num">${about}</small></span>
        ${clip ? html`<span class="vc-line"><svg aria-hidden="true"><use href="#ribbon" /></svg></span>` : nothing}
      </div>`;
  }

  function draw() {
    const { clip, isMaking, isPicking } = state;
    const catalogue = voices.voiceCatalogue();
    const togglePicker = () => {
      state.isPicking = !isPicking;
      if (!catalogue) voices.loadVoices();
      draw();
    };
    render(
      html`
        <div class="vc">
          ${headView()}
          <button class="btn is-lg vc-send ${clip ? 'is-main' : ''}" ?disabled=${!clip} @click=${() => clip && showFile(engine, clip)}>
            ${text('vmsgSaveFile')}
          </button>
          ${clip ? html`<p class="vc-hint">${text('vmsgDragHint')}</p>` : nothing}
          <button class="row vc-speaker" aria-expanded=${isPicking} @click=${togglePicker}>
            <span class="grow dim">${text('vmsgSpeakerRow')}</span><b>${voices.voiceLabel(catalogue?.selected)}</b>${icon('down', 'sm')}
          </button>
          ${isPicking ? html`<div class="vc-picker">${rows.plain()}</div>` : nothing}
          <button class="btn is-quiet vc-again" ?disabled=${isMaking} @click=${() => make({ force: true, isAsked: true })}>
            ${icon('retry')}${text('historyVoiceAgain')}
          </button>
        </div>`,
      host,
    );
  }

  const ends = [voices.onChange(draw), language.onChange(draw)];
  draw();
  if (!voices.voiceCatalogue()) voices.loadVoices();
  make();

  return () => {
    // Nothing that is still on its way is drawn any more.
    turn();
    for (const end of ends) end();
    player.stop();
    render(nothing, host);
  };
}
