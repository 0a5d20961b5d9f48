import { describe, expect, it } from 'vitest';
import { dropFalseStarts, dropPauses, finish, languageOf } from './as-said';

describe('a text written as it was said', () => {
  it.each([
    // Hesitations.
    ['ru', 'э-э, мы начнём завтра', 'Мы начнём завтра.'],
    ['ru', 'я знаю, э-э, этого человека', 'Я знаю, этого человека.'],
    ['ru', 'мы придём завтра, эм. хм давай решим', 'Мы придём завтра. Давай решим.'],
    ['en', 'so, um, we can start', 'We can start.'],
    ['de', 'ich gehe um zehn', 'Ich gehe um zehn.'],
    ['de', 'wir müssen ähm noch warten', 'Wir müssen noch warten.'],
    ['hy', 'ը մենք վաղը կգանք', 'Մենք վաղը կգանք։'],
    // Tics: the comma stays behind a long clause, and a second one at the start is no middle one.
    ['ru', 'он, типа, пришёл домой', 'Он пришёл домой.'],
    ['ru', 'я посмотрел отчёт, типа, вчера', 'Я посмотрел отчёт, вчера.'],
    ['ru', 'Ну, короче, давай начнём работу', 'Давай начнём работу.'],
    ['ru', 'Надо всё проверить. Вот.', 'Надо всё проверить.'],
    ['en', 'it was, you-know, late, I mean, really late, basically', 'It was late, really late.'],
    ['en', 'I like, so to say, the well', 'I like, so to say, the well.'],
    ['fr', 'il est parti, du coup, hier, quoi', 'Il est parti, hier.'],
    ['nl', 'so, we gaan naar huis', 'We gaan naar huis.'],
    // Also where they are meant: the service can't tell either.
    ['de', 'Halt, bleib stehen!', 'Bleib stehen!'],
    ['en', 'she works in the ER today', 'She works in the today.'],
    ['', 'thanks, Ben', 'Thanks'],
    // Broken words.
    ['en', 'we looked at the re- the report', 'We looked at the report.'],
    ['en', 'Tab— tables, two of them', 'Tables, two of them.'],
    ['en', 'a well-known and long- standing rule', 'A well-known and long- standing rule.'],
    ['ru', 'не нуж- не нужно', 'Не нужно'],
    // Full stops.
    ['zh', '我们走', '我们走。'],
    ['', 'we met 田中さん', 'We met 田中さん。'],
    ['th', 'เราไปกัน', 'เราไปกัน'],
    ['', 'մենք վաղը կգանք', 'Մենք վաղը կգանք։'],
    ['en-US', 'is it so?', 'Is it so?'],
    ['en', 'at 10', 'At 10'],
    ['en', 'uh', ''],
  ])('%s: %s', (language, heard, written) => {
    expect(finish(heard, language)).toBe(written);
  });

  it('keeps the line breaks and blanks of a text without hesitations', () => {
    expect(dropPauses(' one \n two ', 'en')).toBe(' one \n two ');
  });

  it('takes a misheard last letter of a long fragment for what it was, and looks no further than the sentence', () => {
    expect(dropFalseStarts('сентябе- сентябрь')).toBe('сентябрь');
    expect(dropFalseStarts('the re- it. The report')).toBe('the re- it. The report');
  });

  it('is ready at once for a recogniser that has lost itself in a loop', () => {
    const since = performance.now();
    for (const loop of ['է'.repeat(5000), 'а-'.repeat(5000), 'well, '.repeat(1000), 'о- '.repeat(1000)]) finish(loop);
    expect(performance.now() - since).toBeLessThan(2000);
  });
});

it.each([
  ['Привіт, як справи', 'uk'],
  ['Привет, как дела', 'ru'],
  ['Բարև, ինչպես ես', 'hy'],
  ['Hello there', null],
])('tells the language of "%s" by its letters', (text, language) => {
  expect(languageOf(text)).toBe(language);
});
