/*
 * Exercises dictation, calls, live takes and spoken messages through the service's routes, with
 * actual recognition of a recording whose words are known. Both groups are skipped where
 * cannotHear says so. Each test signs in for itself, and ids from one answer lead to the next
 * request, so the steps within a test depend on their order.
 */
import { createHash } from 'node:crypto';
import { describe, expect, it } from 'vitest';
import { cannotHear, endServicesAfterEach, goForward, recording, signedIn, silence } from './testing';

endServicesAfterEach();

describe.skipIf(cannotHear())('hearing', () => {
  // Recognition gives bare lower-case words; the final text adds the capital and the full stop.
  const heard = { raw_text: 'go forward ten meters', final_text: 'Go forward ten meters.', language: 'en' };

  it('writes down what a recording says, and nothing for silence', async () => {
    const { ask } = await signedIn();
    // German is asked for, yet the expected text stays English and the answer is marked as
    // degraded.
    const said = await ask('POST', '/v1/dictate', { form: recording(goForward(), { output_language: 'de' }) });
    expect(said).toMatchObject({ status: 200, body: { ...heard, degraded: true } });
    expect(said.body.id).toMatch(/^[0-9a-f]{32}$/);
    expect((await ask('GET', '/v1/history?limit=1')).body.items[0]).toMatchObject({
      id: said.body.id,
      source_lang: 'en',
    });

    // Silence is a success with an empty id, whereas bytes that the decoder cannot read are
    // refused with 422.
    const quiet = await ask('POST', '/v1/dictate', { form: recording(silence()) });
    expect(quiet).toMatchObject({ status: 200, body: { id: '', final_text: '' } });
    const noise = recording(Buffer.from('this is no recording at all'));
    expect((await ask('POST', '/v1/dictate', { form: noise })).status).toBe(422);
  }, 30_000);

  it('hears a call, says its words back, and translates those that it knows', async () => {
    const { ask } = await signedIn();
    const piece = (fields: Record<string, string>) =>
      ask('POST', '/v1/calls/cloud/piece', { form: recording(goForward(), { from: 'auto', ...fields }) });
    // Without a translation into French the answer still carries the text, and the translation is
    // empty.
    expect((await piece({ to: 'fr' })).body).toMatchObject({ text: heard.final_text, lang: 'en', translation: '' });
    expect((await piece({ to: 'de' })).body.translation).toBe('Geh vorwärts zehn Meter.');

    const { bytes, headers } = await piece({ to: 'en', voice: '1', speed: '1.2' });
    expect(headers.get('content-type')).toContain('x-murvo-piece');
    // The answer is one line of JSON, a line break, then raw samples. The first break is the right
    // one: JSON escapes those inside its strings, while the samples may contain the same byte.
    const end = bytes.indexOf('\n');
    const line = JSON.parse(bytes.subarray(0, end).toString());
    expect(line).toMatchObject({ text: heard.final_text, voice: true, rate: 22_050, speed: 1.2 });
    // Two bytes make a sample, and the 1 stands for the line break. At a rate of 22,050, 88,200
    // bytes of sound last 2 seconds.
    const seconds = (bytes.length - end - 1) / 2 / line.rate;
    expect(seconds).toBeGreaterThan(0.8);
    expect(seconds).toBeLessThan(4);
  }, 30_000);

  it('hears a live take while it comes, a lost answer and an unsent end included', async () => {
    const { ask, service } = await signedIn();
    const whole = goForward();
    const open = new FormData();
    open.append('content_type', 'audio/webm');
    const { id } = (await ask('POST', '/v1/live', { form: open })).body;
    const send = (seq: number, from: number, to: number) =>
      ask('POST', `/v1/live/${id}/audio?seq=${seq}`, { raw: whole.subarray(from, to) });
    expect((await send(0, 0, 3000)).body).toEqual({ next: 1 });
    // Piece 1 fails for the client. Sending it again must give `next: 2`, as if it had come once.
    service.control.script({ path: `/v1/live/${id}/audio`, cut: 'answered' });
    await expect(send(1, 3000, 6000)).rejects.toThrow();
    expect((await send(1, 3000, 6000)).body).toEqual({ next: 2 });
    // Piece 2 is due, so number 5 leaves a gap and is refused; its bytes do not count.
    expect((await send(5, 6000, 7000)).status).toBe(409);

    const finish = new FormData();
    finish.append('private', 'false');
    // Size and digest describe the whole recording, not the tail.
    finish.append('size', String(whole.length));
    finish.append('sha256', createHash('sha256').update(whole).digest('hex'));
    // The bytes from 6000 on were never accepted, so they travel with the finish as piece 2.
    finish.append('tail', new File([new Uint8Array(whole.subarray(6000))], 'tail.webm'));
    finish.append('tail_seq', '2');
    expect((await ask('POST', `/v1/live/${id}/finish`, { form: finish })).body).toMatchObject(heard);
    // Finishing ends the take, so its id is unknown afterwards.
    expect((await ask('POST', `/v1/live/${id}/finish`, { form: finish })).status).toBe(404);
  }, 30_000);
});

describe.skipIf(cannotHear())('speaking', () => {
  it('keeps the voice message of a dictation', async () => {
    const { ask } = await signedIn();
    const { id } = (await ask('POST', '/v1/dictate', { form: recording(goForward()) })).body;
    expect((await ask('GET', `/v1/voice/audio/${id}`)).status).toBe(404);
    const said = await ask('POST', '/v1/voice/say', { json: { text: 'Hello.', language: 'en', history_id: id } });
    expect(said.headers.get('content-type')).toBe('audio/mpeg');
    // The same bytes come back, so the message was stored under the dictation's id.
    expect((await ask('GET', `/v1/voice/audio/${id}`)).bytes).toEqual(said.bytes);
    // A language that reads like a command-line option is refused as a bad field.
    expect((await ask('POST', '/v1/voice/say', { json: { text: 'Hello.', language: '--path=/' } })).status).toBe(422);
  }, 30_000);
});
