import { html, nothing, type TemplateResult } from 'lit-html';
import type { PublicSettings } from '../../../../shared/settings';
import type { IconName } from '../../core/icons';
import { downloadError } from '../../home/ear-texts';
import type { U2 } from '../../u2';
import { DUCKS, mineNote, nearestStep, OWN_VOICE, percentOf, type RowNote, voiceNote } from './rows';
import type { CallsState } from './state';

/** The empty one: as in a dictation. */
const SAID_TONES = ['', 'casual', 'warm', 'firm', 'formal', 'concise'];
const SAID_TO = ['', 'friend', 'family', 'colleague', 'partner', 'boss', 'client', 'official'];
const REPLY_LANGUAGES = 12;

type Switch = 'callsOverlay' | 'callsDub' | 'callsReply' | 'callsMine';
type Pick = 'callsReplyTo' | 'callsSaidTone' | 'callsSaidTo';

interface Row {
  setting: Switch;
  icon: IconName;
  title: string;
  line: string;
  tip?: string;
  isOn: boolean;
  isOff?: boolean;
  /** What belongs to the switch. */
  under?: unknown;
  toggle?(): unknown;
}

/** What happens around a call: subtitles, the voices in both directions, the person's own words. */
export function createOptions(u2: U2, state: CallsState, redraw: () => void) {
  const { api, engine, ic, tr } = u2;
  const { settings, save } = state;
  let open: Pick | null = null;

  const row = ({ setting, icon, title, line, tip, isOn, isOff = false, under, toggle }: Row) => html`
    <div class="row opt-row ${isOff ? 'is-still' : ''}">
      ${ic(icon)}<span class="grow" data-tip=${tip ?? nothing}><span class="tt">${title}</span><span class="ss">${line}</span></span>
      <button class="sw ${isOn && !isOff ? 'is-on' : ''}" data-set=${setting} role="switch" aria-checked=${isOn && !isOff}
        aria-label=${title} ?disabled=${isOff} @click=${toggle ?? (() => save({ [setting]: !isOn }))}></button>
      ${under ? html`<div class="under">${under}</div>` : nothing}
    </div>`;

  function noteView({ text, isReady, get, coming, download }: RowNote) {
    if (isReady) return html`<p class="said-so">${ic('check', 'sm')}<span>${text}</span></p>`;
    const fetch = () => state.follow(() => api.callsVoiceDownload(get));
    const cancel = () => state.follow(() => api.callsVoiceCancel(coming));
    return html`
      <p class="get num">
        <span>${text}</span>
        ${get === undefined ? nothing : html`<button class="btn is-sm" data-act="voice" @click=${fetch}>${tr('Скачать')}</button>`}
        ${
          download
            ? html`
              <button class="btn is-sm is-quiet" @click=${cancel}>${tr('Отмена')}</button>
              <progress class="prog" max=${Math.max(1, download.total)} value=${download.done}></progress>`
            : nothing
        }
      </p>`;
  }

  function stepsView(title: string, setting: 'callsDuck' | 'callsOwnVoice', value: number) {
    const steps = setting === 'callsDuck' ? DUCKS : OWN_VOICE;
    const chosen = nearestStep(steps, value);
    return html`
      <small class="lab">${title}</small>
      <div class="seg" role="group" aria-label=${title}>
        ${steps.map(
          (step) => html`
            <button class=${step === chosen ? 'is-on' : ''} aria-pressed=${step === chosen}
              @click=${() => save({ [setting]: step[0] })}>${tr(step[1])}</button>`,
        )}
      </div>`;
  }

  const optionName = (list: 'tone' | 'audience', value: string) =>
    value ? engine.labels.optionLabel(list, { value, label: '' }) : tr('Как в диктовке');
  const languageName = (code: string) => (code ? state.nameOf(code) : tr('Язык собеседника'));

  function replyLanguages(): string[] {
    const first = u2.langOrder('speak').filter((code) => code && code !== 'auto');
    return [...new Set(['', ...first.slice(0, REPLY_LANGUAGES), settings().callsReplyTo ?? ''])];
  }

  function picksView() {
    const picks = [
      { setting: 'callsReplyTo', title: 'Язык ответа', values: replyLanguages, name: languageName },
      ...(state.isCloud()
        ? ([
            {
              setting: 'callsSaidTone',
              title: 'Как звучу',
              values: () => SAID_TONES,
              name: (tone: string) => optionName('tone', tone),
            },
            {
              setting: 'callsSaidTo',
              title: 'Кому говорю',
              values: () => SAID_TO,
              name: (who: string) => optionName('audience', who),
            },
          ] as const)
        : []),
    ] as const;
    const shown = picks.find(({ setting }) => setting === open);
    const chosenFor = (setting: Pick) => settings()[setting] ?? '';

    function turn(setting: Pick) {
      open = open === setting ? null : setting;
      redraw();
    }
    function choose(setting: Pick, value: string) {
      // What was pressed is gone in a moment, and the keyboard with it.
      document.querySelector<HTMLElement>(`[data-pick=${setting}]`)?.focus();
      open = null;
      save({ [setting]: value } satisfies Partial<PublicSettings>);
    }
    return html`
      <div class="picks">
        ${picks.map(
          ({ setting, title, name }) => html`
            <button class="pick ${setting === open ? 'is-open' : ''}" data-pick=${setting} aria-expanded=${setting === open}
              @click=${() => turn(setting)}>${tr(title)}<b class="cut">${name(chosenFor(setting))}</b>${ic('down', 'sm')}</button>`,
        )}
      </div>
      ${
        shown
          ? html`
            <div class="chips">
              ${shown.values().map((value) => {
                const isOn = value === chosenFor(shown.setting);
                return html`
                  <button class="chip ${isOn ? 'is-on' : ''}" data-value=${value} aria-pressed=${isOn}
                    @click=${() => choose(shown.setting, value)}>${shown.name(value)}</button>`;
              })}
            </div>`
          : nothing
      }`;
  }

  function subtitles() {
    return row({
      setting: 'callsOverlay',
      icon: 'monitor',
      title: tr('Субтитры на экране'),
      line: tr('Внизу экрана, поверх Meet, Zoom и YouTube'),
      isOn: settings().callsOverlay !== false,
    });
  }

  function dubNote(): RowNote | undefined {
    if (state.isCloud()) return { isReady: true, text: tr('Голос из облака') };
    const voice = state.status()?.voice;
    const name = state.nameOf(state.to());
    return voice && voiceNote(voice, name, tr('Голос: %1', name), tr);
  }
  function dub() {
    const note = dubNote();
    const isOn = settings().callsDub === true;
    const duck = Number(settings().callsDuck);
    const isNoteShown = note && (isOn || !note.isReady);
    return row({
      setting: 'callsDub',
      icon: 'speaker',
      title: tr('Перевод голосом'),
      line: tr('Собеседник тише, перевод — вслух'),
      isOn,
      isOff: note?.isOff === true,
      under: isNoteShown
        ? html`${note.isReady ? stepsView(tr('Оригинал'), 'callsDuck', duck > 0 ? duck : 0.5) : nothing}${noteView(note)}`
        : undefined,
      async toggle() {
        await save({ callsDub: !isOn });
        if (!isOn && dubNote()?.get !== undefined) await state.follow(() => api.callsVoiceDownload());
      },
    });
  }

  function replyNote(): RowNote | undefined {
    const status = state.status();
    if (!status?.on) return undefined;
    const { replyLang, replyVoice } = status;
    if (!replyLang) return { text: tr('Язык собеседника определится, когда он заговорит') };
    const name = state.nameOf(replyLang);
    if (state.isCloud()) return { isReady: true, text: tr('Собеседник услышит: %1 · голос из облака', name) };
    const voice = replyVoice ?? { has: false, lang: replyLang };
    return voiceNote(voice, name, tr('Собеседник услышит: %1', name), tr);
  }
  function reply(key: string) {
    const isOn = settings().callsReply === true;
    const note = replyNote();
    const own = settings().callsOwnVoice;
    return row({
      setting: 'callsReply',
      icon: 'mic',
      title: tr('Ответ голосом'),
      line: tr('Зажмите «%1» и говорите — он услышит перевод', key),
      tip: tr('Микрофон в звонке — «Murvo Microphone»: Murvo переключает его сам'),
      isOn,
      under: isOn
        ? html`
          ${note ? noteView(note) : nothing} ${picksView()}
          ${stepsView(tr('Мой голос собеседнику'), 'callsOwnVoice', typeof own === 'number' && Number.isFinite(own) ? own : 0.3)}`
        : undefined,
    });
  }

  function mine() {
    const status = state.status();
    const isOn = settings().callsMine === true;
    return row({
      setting: 'callsMine',
      icon: 'person',
      title: tr('Записывать и мои слова'),
      line: tr('Итог и помощник слышат обоих'),
      isOn,
      under: isOn && status?.on ? noteView(mineNote(status, tr)) : undefined,
    });
  }

  const note = (icon: IconName, title: string, line: string, more?: TemplateResult) => html`
    <div class="card cl-note ${icon === 'alert' ? 'is-warn' : ''}" role="status">
      ${ic(icon)}<div class="grow"><b class="num">${title}</b><p>${line}</p>${more}</div>
    </div>`;

  /** Why there is no translation on this computer, and what helps. */
  function translatorNote() {
    const { busy, error: told } = state.status()?.translator ?? {};
    const model = state.translatorModel();
    const size = state.gigabytes(state.translatorBytes());
    const fetch = (isWanted: boolean) => () => state.fetchTranslator(isWanted);
    const kind = state.isCloud() ? 'off' : state.translator();
    if (kind === 'nogpu') {
      const line = tr('Переводчику нужна видеокарта. Субтитры будут на языке собеседника.');
      return note('alert', tr('Перевод на этом компьютере не пойдёт'), line);
    }
    if (kind === 'busy' && busy) {
      const needs =
        'Переводу нужно %1 ГБ свободной памяти видеокарты, сейчас свободно %2 ГБ. Закройте игру или другую нейросеть — перевод включится сам.';
      const line = tr(needs, state.gigabytes(busy.need), state.gigabytes(busy.free));
      return note('alert', tr('Видеокарта занята другой программой'), line);
    }
    if (kind === 'down' && model?.downloading) {
      const { done, total } = model.downloading;
      return note(
        'download',
        tr('Скачиваю переводчик — %1 %', percentOf(model.downloading)),
        tr('TranslateGemma · %1 ГБ · один раз', size),
        html`
          <progress class="prog" max=${Math.max(1, total)} value=${done}></progress>
          <button class="btn is-sm" data-act="translator" @click=${fetch(false)}>${tr('Отмена')}</button>`,
      );
    }
    if (kind !== 'missing') return nothing;
    const error = model?.error || (/checksum|HTTP|tries/.test(told ?? '') && told);
    return note(
      'download',
      tr('Перевод прямо на компьютере'),
      error
        ? tr(downloadError(error) ?? 'Не скачалось — попробуйте ещё раз')
        : tr(
            'Субтитры на языке «%1» без интернета. Переводчик скачается один раз: %2 ГБ.',
            state.nameOf(state.to()),
            size,
          ),
      html`<button class="btn is-sm" data-act="translator" @click=${fetch(true)}>${tr('Скачать')}</button>`,
    );
  }

  return {
    translatorNote,
    optionsCard: (key: string) => html`
      <div class="card cl-options">
        ${subtitles()} ${state.to() ? html`${dub()} ${reply(key)}` : nothing} ${mine()}
      </div>`,
  };
}
