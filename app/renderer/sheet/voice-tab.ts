/*
 * Turns the typed words into a spoken clip and hands it over for use elsewhere. `open` has to run
 * before `view`, because it takes the words and loads the voices. `view` then shows one of four
 * things: the voice picker, the finished clip, the button that makes one, or, without words, a
 * hint and a recording button.
 */
import { html } from 'lit-html';
import { ask } from '../kit/ask';
import { type Clip, clipView, createPlayer, measure } from '../panels/clips';
import { refuse } from '../panels/refuse';
import { createVoiceRows } from '../panels/voice-rows';
import { type Sheet, when } from './sheet';

export interface VoiceTabPorts {
  typed(): string;
  /** The clip went where the person wanted it. */
  sent(): void;
}

/** Says what stands in the typing field. */
export function createVoiceTab({ engine, api, text, redraw }: Sheet, { typed, sent }: VoiceTabPorts) {
  const { showNotice } = engine;
  const { voices } = engine.records;
  const player = createPlayer(engine, redraw);
  /** As it was when the tab was opened. */
  let words = '';
  let clip: Clip | null = null;
  let isMaking = false;
  let isPicking = false;
  // The callback puts the picker away and returns to the tab.
  const rows = createVoiceRows(engine, () => {
    isPicking = false;
    redraw();
  });
  voices.onChange(redraw);

  async function say() {
    isMaking = true;
    redraw();
    const answer = await voices.makeClip({ text: words });
    // The clip is kept only after `measure` has finished, so a drawing in between does not show it
    // half ready.
    if (answer.ok) clip = await measure(answer);
    else refuse(engine, answer, 'vmsgFailed');
    isMaking = false;
    redraw();
  }

  async function send({ file }: Clip) {
    const answer = await ask(() => api.voiceCopy(file));
    // On failure the clip stays, so the person can try again.
    if (!answer?.ok) return showNotice(text('vmsgFailed'), true);
    showNotice(text('voiceCopied'));
    // Cleared before `sent` is called, so the tab no longer offers this clip.
    clip = null;
    sent();
  }

  function makeView() {
    if (!words) {
      return html`
        <p class="dim">${text('vmsgTextHint')}</p>
        <button id="voice-record" class="btn is-main" @click=${() => engine.recording.recorder.speakInto('field')}>${text('voiceRecord')}</button>`;
    }
    return html`
      <p class="spoken-text">${words}</p>
      <button id="voice-say" class="btn is-main" ?disabled=${isMaking} @click=${say}>
        ${text(isMaking ? 'vmsgSpeaking' : 'vmsgSpeakButton')}
      </button>`;
  }

  return {
    open() {
      // Later typing does not reach `words` until the tab is opened again, and a field with only
      // spaces counts as empty.
      words = typed().trim();
      isPicking = false;
      voices.loadVoices();
    },
    close: player.stop,
    view() {
      if (isPicking) return html`<p class="cap">${text('vmsgPickerTitle')}</p>${rows.grouped()}`;
      // A constant keeps the non-null type inside the click handler and ties the button to the
      // clip that was drawn, even if `clip` changes.
      const ready = clip;
      const pick = () => {
        isPicking = true;
        redraw();
      };
      return html`
        <div class="voice-tab">
        <button class="row vc-speaker" @click=${pick}>
          <span class="grow dim">${text('vmsgSpeakerRow')}</span><b>${voices.voiceLabel(voices.voiceCatalogue()?.selected)}</b>
        </button>
        ${when(!voices.hasOwnVoice(), () => html`<p class="dim">${text('vmsgNotEnrolled')}</p>`)}
        ${
          ready
            ? clipView(
                engine,
                player,
                ready,
                html`<button id="voice-send" class="btn is-main" @click=${() => send(ready)}>${text('vmsgSend')}</button>`,
              )
            : makeView()
        }
        </div>`;
    },
  };
}
