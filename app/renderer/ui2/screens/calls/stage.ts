import { html, nothing } from 'lit-html';
import type { U2 } from '../../u2';
import type { CallsState } from './state';

const ERRORS: Partial<Record<string, string>> = {
  'not-supported': 'Пока только на Linux. На Windows и Mac звонки появятся в следующих версиях.',
  'no-recorder': 'Не получается слушать звук: на этом компьютере нет PulseAudio или PipeWire.',
  'recorder-died': 'Звук компьютера пропал — нажмите «Слушать звонок» ещё раз.',
  'no-model': 'Нужна модель на этом компьютере — откройте модели звонка.',
  unheard: 'Нет связи с Murvo',
};

/** Where the subtitles will be: a picture of it at rest, one line during a call. */
export function createStage(u2: U2, state: CallsState) {
  const { ic, tr } = u2;

  function caption(error: string | undefined) {
    if (error) return html`<p class="cap-line is-err" role="alert">${ic('alert', 'sm')}<span>${tr(error)}</span></p>`;
    if (!state.isOn()) {
      return html`<p class="cap-line">${tr('Субтитры появятся внизу экрана, поверх всех окон')}</p>`;
    }
    return state.settings().callsOverlay === false
      ? html`<p class="cap-line is-now">${tr('Субтитры внизу экрана выключены — включите в моделях звонка')}</p>`
      : html`<p class="cap-line is-now"><i class="dot is-live"></i>${tr('Сейчас внизу вашего экрана, поверх всех окон')}</p>`;
  }

  function pill() {
    const to = state.to();
    const short = (code: string) => (code === 'auto' ? tr('Авто') : code.toUpperCase());
    const isVoiced = to && state.settings().callsDub && (state.isCloud() || state.status()?.voice.installed);
    const said = 'Can you send me the price list by Friday?';
    return html`
      <div class="sub-pic">
        <svg class="sub-rib" viewBox="0 0 240 80" aria-hidden="true"><use href="#ribbon" /></svg>
        <span class="grow">${to ? html`<small>${said}</small><b>${tr('Сможете прислать прайс-лист до пятницы?')}</b>` : html`<b>${said}</b>`}</span>
        <span class="sub-pair">${short(state.from())}${to ? ` → ${short(to)}` : ''}</span>
        ${isVoiced ? ic('speaker', 'sm') : nothing}
      </div>`;
  }

  function error(): string | undefined {
    const told = state.isSupported() ? state.status()?.error : 'not-supported';
    return told && (ERRORS[told] ?? told);
  }

  const isFree = () => !error() && !state.isOn();

  return {
    /** No call, and nothing that went wrong. */
    isFree,
    picture: () => html`
      <figure class="screen-pic" aria-hidden="true">
        <div class="screen-in"><i>${ic('person', 'lg')}</i><i>${ic('person', 'lg')}</i>${pill()}</div>
      </figure>
      ${caption(undefined)}`,
    line: () => (isFree() ? nothing : caption(error())),
  };
}
