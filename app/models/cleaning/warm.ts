import { finish, languageOf } from './as-said';

/** As people really speak: with hesitations, a broken word, and a day and an hour put right on the way. */
const RUSSIAN =
  'ну в общем привет слушай э-э я хотел сказать что мы завтра то есть нет не завтра а в четверг встречаемся у входа ' +
  'ну как обычно э и возьми пожа пожалуйста с собой те самые бумаги короче которые мы смотрели на прошлой неделе а ' +
  'ещё начало в пять ой нет в шесть часов вечера и как бы не опаздывай потому что ну дорога э-э долгая и потом нас ' +
  'просто никто не будет ждать';
const ENGLISH =
  'um so hi listen I wanted to say that we meet on Tuesday no wait on Wednesday in front of the uh the office you know ' +
  'like last time and please bring the pap the papers we looked at and it starts at four no sorry at half past five ' +
  'so I mean try to be there early because uh the room is basically always full';
const OTHERS = ['de', 'fr', 'es', 'it', 'pt', 'nl', 'uk', 'pl'];

/** Its patterns are built on first use, which would otherwise hold up the first dictation. */
export function warmCleaner(): void {
  for (let round = 0; round < 3; round++) {
    finish(RUSSIAN, 'ru');
    finish(ENGLISH, 'en');
    finish(`${RUSSIAN} ${ENGLISH}`, languageOf(RUSSIAN) ?? '');
  }
  for (const language of OTHERS) finish(ENGLISH, language);
}
