/*
 * Offers catalogues of scripted models and voices together with the files they list. The download
 * speed travels in the address: a catalogue asked for with a pace puts it into its base address,
 * and the file route reads it back from there. Downloads can be resumed from a given byte.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { catalogueOf, scriptedModels } from '../../models/catalogue';
import { scriptedVoices, voiceCatalogueOf } from '../../models/voices';
import type { Service } from '../context';
import { Refusal } from '../input';

const STEPS_A_SECOND = 20;

/** So many kilobytes a second; 0 for all at once. */
async function* paced(content: Buffer, pace: number) {
  // A pace of 100 gives 5000 bytes every 50 milliseconds. Zero, negative or unreadable paces send
  // everything in one step.
  const step = pace > 0 ? Math.ceil((pace * 1000) / STEPS_A_SECOND) : content.length;
  for (let start = 0; start < content.length; start += step) {
    if (start > 0) await pause(1000 / STEPS_A_SECOND);
    yield content.subarray(start, start + step);
  }
}

/** Small models to download, for trying the way there. */
export function modelRoutes({ app }: Service) {
  let made: { models: ReturnType<typeof scriptedModels>; voices: ReturnType<typeof scriptedVoices> } | undefined;
  const all = () => {
    // Built on the first request and then reused, so the catalogues and the downloads speak of the
    // same bytes.
    made ??= { models: scriptedModels(), voices: scriptedVoices() };
    return made;
  };
  const baseOf = (address: string) => {
    const { origin, searchParams } = new URL(address);
    // Without a pace, Number(null) gives 0, which means full speed.
    return `${origin}/models/${Number(searchParams.get('pace'))}/`;
  };

  app.get('/models/catalogue.json', (c) => c.json(catalogueOf(all().models, baseOf(c.req.url))));
  app.get('/models/voices.json', (c) => c.json(voiceCatalogueOf(all().voices, baseOf(c.req.url))));

  app.get('/models/:pace/:name', (c) => {
    const files: Record<string, Buffer> = Object.assign({}, all().voices, ...Object.values(all().models));
    const content = files[c.req.param('name')];
    if (!content) throw new Refusal(404, 'There is no such file.');
    // Only an open range such as "bytes=400-" is understood; other forms fall back to the whole
    // file with status 200. For 1000 bytes that example sends 600, marked 400-999/1000, with
    // status 206.
    const start = Number(/^bytes=(\d+)-$/.exec(c.req.header('range') ?? '')?.[1] ?? 0);
    if (start >= content.length) return c.body(null, 416);
    const headers = {
      'content-type': 'application/octet-stream',
      'content-length': String(content.length - start),
      ...(start > 0 && { 'content-range': `bytes ${start}-${content.length - 1}/${content.length}` }),
    };
    const body = ReadableStream.from(paced(content.subarray(start), Number(c.req.param('pace'))));
    return new Response(body, { status: start > 0 ? 206 : 200, headers });
  });
}
