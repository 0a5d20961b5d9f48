/*
 * Answers questions about a call and translates its sound. The assistant routes get the call's
 * lines in each request, pick from them by counting words or matching a pattern, and keep nothing
 * afterwards. The piece route hears a recording, punctuates and translates it, and can append the
 * spoken translation; the voice route speaks a text it is given. These two ask for a device and a
 * signed-in account before they do any work.
 */
import type { Service } from '../context';
import { translateWords } from '../data/glossary';
import { type Fields, formBody, formFile, formText, invalid, isRecord, jsonBody, textField } from '../input';
import { wordsOf } from '../journal';
import { asWave, speak, VOICE_RATE } from '../speaking';
import { punctuate } from '../writing';
import { checkLanguage, isEnglish, mayWork } from './dictation';
import { tally } from './figures';

interface Line {
  at: number;
  text: string;
  me: boolean;
}

/**
 * A digit anywhere is enough, but the words must stand alone: "agreed" matches and "agreement"
 * does not. Without the g flag, test keeps no position between lines, so one shared pattern can
 * serve all routes.
 */
const MOMENT =
  /\d|\b(one|two|three|four|five|six|seven|eight|nine|ten|hundred|thousand|monday|tuesday|wednesday|thursday|friday|saturday|sunday|tomorrow|deadline|agree|agreed|promise|will send|need to|have to|call me|price|dollars)\b/i;

/**
 * One bad line refuses the whole list. A missing or odd time becomes 0 instead, and me is true
 * only for a literal true.
 */
function readLines(fields: Fields): Line[] {
  if (!Array.isArray(fields.lines)) throw invalid('lines', 'must be a list');
  return fields.lines.map((line: unknown) => {
    if (!isRecord(line) || typeof line.text !== 'string') throw invalid('lines', 'must hold texts');
    return { at: typeof line.at === 'number' ? line.at : 0, text: line.text, me: line.me === true };
  });
}

const point = ({ at, text }: Line) => ({ text, at });

/** Picks lines of the call; nothing here understands them. */
function assistantRoutes({ app }: Service) {
  app.post('/v1/calls/cloud/summary', (c) => {
    const started = Date.now();
    const lines = readLines(jsonBody(c));
    // Words of up to four letters are left out so that small filler words do not become the
    // themes.
    const themes = tally(lines.flatMap(({ text }) => wordsOf(text)).filter((word) => word.length > 4)).slice(0, 3);
    const gist = themes.length === 0 ? '' : `Most said: ${themes.map(([word]) => word).join(', ')}.`;
    const points = lines.filter(({ text }) => MOMENT.test(text)).slice(0, 5);
    return c.json({ gist, points: points.map(point), ms: Date.now() - started });
  });

  app.post('/v1/calls/cloud/highlights', (c) => {
    const fields = jsonBody(c);
    const known = Array.isArray(fields.known) ? fields.known : [];
    // Known points are compared by their exact text, so a line that was reworded since counts as
    // new.
    const found = readLines(fields).filter(({ text }) => MOMENT.test(text) && !known.includes(text));
    return c.json({ points: found.map(point) });
  });

  app.post('/v1/calls/cloud/ask', (c) => {
    const started = Date.now();
    const fields = jsonBody(c);
    const question = textField(fields, 'question', 1000);
    const lines = readLines(fields);
    // "Please note that we meet at six" gives the note "we meet at six". The phrase must open the
    // question, and the s flag lets a note run over several lines.
    const note = /^(?:please )?(?:note|write down)(?: that)?\s+(.+)$/is.exec(question)?.[1] ?? '';
    const asked = new Set(wordsOf(question).filter((word) => word.length > 3));
    const found = lines.filter(({ text }) => wordsOf(text).some((word) => asked.has(word))).slice(0, 3);
    const quotes = found.map(({ text }) => `“${text}”`).join(' ');
    // A note wins over quotes, and then no moments are returned either, even if lines of the call
    // share words with it.
    const answer = note ? 'Noted.' : quotes || 'None of these words were said in the call.';
    return c.json({ answer, note, at: note ? [] : found.map(({ at }) => at), ms: Date.now() - started });
  });
}

export function callsRoutes(service: Service) {
  const { app, ear } = service;
  assistantRoutes(service);

  const how = 'Hears English, and translates it word by word from a small list.';
  app.get('/v1/calls/cloud', (c) => c.json({ ok: true, languages: ['en'], how }));

  app.post('/v1/calls/cloud/piece', async (c) => {
    mayWork(c);
    const started = Date.now();
    const form = formBody(c);
    checkLanguage(formText(form, 'from') || 'auto');
    const hearing = ear.open();
    hearing.write((await formFile(form, 'audio')).bytes);
    const text = punctuate((await hearing.end()).lines);
    const to = formText(form, 'to') ?? '';
    const translation = isEnglish(to) ? text : translateWords(text, to);
    const heard = { text, lang: 'en', translation, ms: Date.now() - started };
    if (formText(form, 'voice') !== '1') return c.json(heard);
    // An empty translation leaves nothing to speak, so the client gets the plain JSON with a
    // reason instead of the framed sound.
    if (!translation) return c.json({ ...heard, voice: false, why: 'This small service cannot translate this.' });
    // Missing, unreadable and zero speeds all become 1.
    const speed = Number(formText(form, 'speed') ?? 1) || 1;
    const sound = await speak(translation, { language: to, voice: c.get('account').voice, speed });
    // The answer is one line of JSON followed directly by the sound. JSON.stringify escapes line
    // breaks inside texts, so the first newline byte marks where the sound begins.
    const line = `${JSON.stringify({ ...heard, voice: true, rate: VOICE_RATE, speed })}\n`;
    return c.body(new Uint8Array(Buffer.concat([Buffer.from(line), sound])), 200, {
      'content-type': 'application/x-murvo-piece',
    });
  });

  app.post('/v1/calls/cloud/voice', async (c) => {
    mayWork(c);
    const form = formBody(c);
    const speed = Number(formText(form, 'speed') ?? 1) || 1;
    const { voice } = c.get('account');
    const text = (formText(form, 'text') ?? '').slice(0, 5000);
    const sound = await speak(text, { language: formText(form, 'lang'), voice, speed });
    // Streaming changes only the format: the samples go out bare instead of as a wave file, still
    // in one body. The rate header tells a player how fast to run them.
    const streamed = formText(form, 'stream') === '1';
    return c.body(new Uint8Array(streamed ? sound : asWave(sound)), 200, {
      'content-type': streamed ? 'audio/L16' : 'audio/wav',
      'x-murvo-rate': String(VOICE_RATE),
      'x-murvo-speed': String(speed),
      'x-murvo-voice': voice,
    });
  });
}
