import { setTimeout as pause } from 'node:timers/promises';
import { catalogueOf, scriptedModels } from '../../models/catalogue';
import type { Service } from '../context';
import { Refusal } from '../input';

const STEPS_A_SECOND = 20;

/** So many kilobytes a second; 0 for all at once. */
async function* paced(content: Buffer, pace: number) {
  const step = pace > 0 ? Math.ceil((pace * 1000) / STEPS_A_SECOND) : content.length;
  for (let start = 0; start < content.length; start += step) {
    if (start > 0) await pause(1000 / STEPS_A_SECOND);
    yield content.subarray(start, start + step);
  }
}

/** Small models to download, for trying the way there. */
export function modelRoutes({ app }: Service) {
  let made: ReturnType<typeof scriptedModels> | undefined;
  const models = () => {
    made ??= scriptedModels();
    return made;
  };

  app.get('/models/catalogue.json', (c) => {
    const { origin, searchParams } = new URL(c.req.url);
    return c.json(catalogueOf(models(), `${origin}/models/${Number(searchParams.get('pace'))}/`));
  });

  app.get('/models/:pace/:name', (c) => {
    const files: Record<string, Buffer> = Object.assign({}, ...Object.values(models()));
    const content = files[c.req.param('name')];
    if (!content) throw new Refusal(404, 'There is no such file.');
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
