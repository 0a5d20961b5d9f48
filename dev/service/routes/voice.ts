/*
 * Lets an account choose a ready-made voice and have text spoken as MP3. A clip made for a
 * dictation in the history is also stored in blobs under a key built from the entry's id, and the
 * audio route reads it back from there. Building a voice of one's own is not offered: the status
 * is fixed, and enrolling ends in a refusal.
 */
import type { Service } from '../context';
import { formBody, formFile, formText, invalid, jsonBody, optionalText, Refusal, textField } from '../input';
import { asMp3, speak, VOICES } from '../speaking';
import type { Account } from '../state';
import { mayWork } from './dictation';

const TEXT_LIMIT = 5000;
const SAMPLE_BYTES = 24_000;

const catalogue = ({ voice }: Account) => ({ voices: VOICES, selected: voice });
const noOwnVoice = { enrolled: false, ready: false, state: 'none' };

export function voiceRoutes({ app, blobs, changed }: Service) {
  app.get('/v1/voice', (c) => c.json(noOwnVoice));

  app.delete('/v1/voice', (c) => c.json(noOwnVoice));

  app.post('/v1/voice/enroll', async (c) => {
    const form = formBody(c);
    const { bytes } = await formFile(form, 'audio');
    // Consent is checked before the length, and each path ends in a refusal, so the recording is
    // not stored by this handler.
    if (formText(form, 'consent') !== 'true') throw new Refusal(422, 'A voice is built only with its owner’s consent.');
    if (bytes.length < SAMPLE_BYTES) throw new Refusal(422, 'The recording is too short.');
    throw new Refusal(501, 'This small service cannot build a voice from a recording.');
  });

  app.get('/v1/voice/voices', (c) => c.json(catalogue(c.get('account'))));

  app.put('/v1/voice/voices/selected', (c) => {
    const account = c.get('account');
    const voice = textField(jsonBody(c), 'voice_id');
    if (!VOICES.some(({ id }) => id === voice)) throw invalid('voice_id', 'is unknown here');
    account.voice = voice;
    changed();
    return c.json(catalogue(account));
  });

  app.post('/v1/voice/say', async (c) => {
    mayWork(c);
    const account = c.get('account');
    const fields = jsonBody(c);
    const text = textField(fields, 'text', TEXT_LIMIT).trim();
    if (!text) throw invalid('text', 'must not be empty');
    // A voice named in the request holds for this clip only; the account's choice stays as it is.
    const voice = optionalText(fields, 'voice') ?? account.voice;
    const clip = await asMp3(await speak(text, { language: optionalText(fields, 'language'), voice }));
    // A missing or unknown history_id matches no entry, and the clip is then returned without
    // being kept.
    const entry = account.history.find(({ id }) => id === fields.history_id);
    if (entry) {
      // The flag is set only after the clip is stored, so a failed put does not leave an entry
      // that claims to have audio.
      await blobs.put(`voice-${entry.id}`, clip);
      entry.voice = true;
      changed();
    }
    return c.body(new Uint8Array(clip), 200, { 'content-type': 'audio/mpeg' });
  });

  app.get('/v1/voice/audio/:id', async (c) => {
    const entry = c.get('account').history.find(({ id, voice }) => voice && id === c.req.param('id'));
    const clip = entry && (await blobs.get(`voice-${entry.id}`));
    // Covers an entry that is unknown, one without a voice message and one whose clip is gone from
    // blobs.
    if (!clip) throw new Refusal(404, 'This dictation has no voice message.');
    return c.body(new Uint8Array(clip), 200, { 'content-type': 'audio/mpeg' });
  });
}
