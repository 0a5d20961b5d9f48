import { html, nothing, render } from 'lit-html';
import { createOscillogram } from '../engine/oscillogram';
import { ask } from '../kit/ask';
import type { Join } from '../ui2/core';

/** What is going on and the last text, until the home stands. */
export const joinPlainHome: Join = (u2) => {
  const { engine, api } = u2;
  const { text } = engine.language;
  const section = u2.section('home');

  const lastView = (last: string) => html`
    <section class="last-text card">
      <header>
        <span class="cap">${text('lastResultLabel').replace(' · %1$s', '')}</span>
        <button class="btn is-sm is-quiet" @click=${() => {
          ask(() => api.copyToClipboard(last));
          u2.toast(text('copiedToClipboard'));
        }}>${text('resultCopy')}</button>
      </header>
      <p>${last}</p>
    </section>`;

  function draw() {
    const state = engine.home.homeState();
    const key = engine.environment.lastEnv()?.hotkeyActive ?? engine.account.settings().globalShortcut;
    const last = engine.home.lastResult();
    render(
      html`<div class="place">
        ${state === 'listening' ? html`<canvas id="lst-wave"></canvas>` : nothing}
        ${state === 'listening' ? nothing : html`<hr class="line" />`}
        <div class="acts" aria-live="polite">${
          state === 'listening'
            ? html`
              <button class="btn" @click=${() => ask(() => api.requestAbort())}>${text('cancel')}</button>
              <button class="btn is-main" @click=${() => ask(() => api.requestToggle())}>${text('resultDone')}</button>`
            : state === 'processing'
              ? html`<span class="dim">${text('hudWriting')}</span>`
              : html`<span class="dim"><span class="kbd">${engine.language.hotkeyLabel(key)}</span> ${text('hotkeyTip')}</span>`
        }</div>
        ${last ? lastView(last) : nothing}
      </div>`,
      section,
    );
  }

  const canvas = () => section.querySelector<HTMLCanvasElement>('#lst-wave');
  const oscillogram = createOscillogram(canvas, engine.recording.graph.lstLevel);
  u2.on('homeState', (state) => {
    oscillogram.stopListeningWave();
    draw();
    if (state === 'listening') oscillogram.startListeningWave();
  });
  u2.on('lang', draw);
  u2.on('state', draw);
  engine.home.onLastResult(draw);
  draw();
  return {};
};
