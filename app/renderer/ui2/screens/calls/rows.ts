import type { CallsStatus, CallVoiceStatus } from '../../../../shared/calls';
import type { DownloadProgress } from '../../../../shared/models';
import { downloadError } from '../../home/ear-texts';

type Translate = (phrase: string, ...values: unknown[]) => string;

/** What a row says about the voice that it needs. */
export interface RowNote {
  text: string;
  isReady?: boolean;
  /** Nothing can be done about it here: the row stays off. */
  isOff?: boolean;
  /** The language whose voice can be fetched. */
  get?: string;
  /** The language whose voice is on its way. */
  coming?: string;
  download?: DownloadProgress;
}

const VOICE_BYTES = 67e6;

export const percentOf = ({ done, total }: DownloadProgress) => Math.floor((done / Math.max(1, total)) * 100);

/** `ready`: what to say when it is there. */
export function voiceNote(voice: CallVoiceStatus, name: string, ready: string, tr: Translate): RowNote {
  const { has, lang, espeak, installed, downloading, error } = voice;
  if (!has) return { isOff: true, text: tr('Для языка «%1» на компьютере голоса нет — есть в облаке', name) };
  if (espeak === false) return { isOff: true, text: tr('Нужен системный пакет espeak-ng') };
  if (downloading) {
    const text = tr('Скачиваю голос — %1 %', percentOf(downloading));
    return { coming: lang, download: downloading, text };
  }
  if (installed) return { isReady: true, text: ready };
  if (error) return { get: lang, text: tr(downloadError(error) ?? 'Не скачалось — попробуйте ещё раз') };
  const megabytes = Math.round((voice.bytes || VOICE_BYTES) / 1e6);
  return { get: lang, text: tr('Голос для языка «%1» · %2 МБ', name, megabytes) };
}

/** Whether the person's own words are heard, while a call is. */
export function mineNote({ mineOn, mineEar }: CallsStatus, tr: Translate): RowNote {
  if (mineOn) return { isReady: true, text: tr('Слышу ваш микрофон') };
  if (!mineEar) return { text: tr('Для вашего языка нужна модель «Точная» или облако') };
  return { text: tr('Включится, когда Zoom, Meet или Telegram возьмут микрофон') };
}

type Step = readonly [value: number, label: string];
export const DUCKS: readonly Step[] = [
  [0.5, 'Чуть тише'],
  [0.3, 'Тише'],
  [0.12, 'Почти не слышно'],
  [0.01, 'Выкл'],
];
export const OWN_VOICE: readonly Step[] = [...DUCKS.slice(0, -1), [0, 'Выкл']];

/** Of two equally near ones the earlier. */
export function nearestStep(steps: readonly Step[], value: number): Step | undefined {
  const away = steps.map(([step]) => Math.abs(step - value));
  return steps[away.indexOf(Math.min(...away))];
}
