import { type DownloadProgress, type Hardware, NOT_PUBLISHED } from '../../../shared/models';

type Translate = (phrase: string, ...values: unknown[]) => string;

export const inNumbers = (language: string, value: number, digits: number) =>
  value.toLocaleString(language, { minimumFractionDigits: digits, maximumFractionDigits: digits });

function timeLeft(seconds: number, tr: Translate): string {
  const minutes = Math.round(seconds / 60);
  if (seconds <= 0) return '';
  if (seconds < 60) return tr('меньше минуты');
  return minutes < 60 ? tr('%1 мин', minutes) : tr('%1 ч %2 м', Math.floor(minutes / 60), minutes % 60);
}

/** How far a download is: "42 %" and "3.2 MB/s · 9 min". */
export function downloadLine({ done, total, rate = 0 }: DownloadProgress, language: string, tr: Translate) {
  const percent = Math.floor((done / Math.max(1, total)) * 100);
  if (rate <= 0) return { percent, pace: tr('соединяюсь…') };
  const megabytes = rate / 1e6;
  const speed = `${inNumbers(language, megabytes, megabytes < 100 ? 1 : 0)} ${tr('МБ/с')}`;
  return { percent, pace: [speed, timeLeft((total - done) / rate, tr)].filter(Boolean).join(' · ') };
}

const REASONS: [RegExp, string][] = [
  [new RegExp(`^${NOT_PUBLISHED}$`), 'Эта сборка Murvo не знает, откуда взять модель и как её проверить'],
  [/^(ENOSPC|EDQUOT)|No space left/, 'На диске не хватает места'],
  [/^(EACCES|EPERM|EROFS|ENOTDIR|EIO)/, 'На диск не удаётся записать'],
  [/checksum/, 'Модель пришла повреждённой'],
];

/** Why a download failed, where that helps the person; the connection's failures don't. */
export const downloadError = (error: string): string | undefined =>
  REASONS.find(([pattern]) => pattern.test(error))?.[1];

/** A large model needs so much memory of the graphics card. */
const ROOMY_CARD = 8;

/** Which of the models this computer can run, and why. */
export function hardwareLine({ cpu, ramGb, gpu }: Hardware, tr: Translate): string {
  const card = gpu && !gpu.unified ? [gpu.name, gpu.gb && tr('%1 ГБ', gpu.gb)] : [];
  const parts = [cpu, ramGb && tr('%1 ГБ памяти', ramGb), ...card].filter(Boolean).join(' · ');
  if (!gpu) return tr('Этому компьютеру подходит «Быстрая» — %1', parts);
  return gpu.gb >= ROOMY_CARD
    ? tr('Ваш компьютер потянет любую — %1', parts)
    : tr('Этому компьютеру подходят «Быстрая» и «Точная» — %1', parts);
}
