import { expect } from 'vitest';
import type { Desktop } from '../desktop/desktop';
import type { Murvo } from '../desktop/murvo';
import { SPEECH } from '../desktop/sound';
import { test } from '../desktop/testing';

const bothControls = ['37', '105'];
/** What the small recogniser makes of the rest varies. */
const HEARD = 'Go forward ';

test.override({ settings: { welcomed: true, uiLanguage: 'en' } });

/** The home of a signed-in person, as its window shows it. */
async function openHome(desktop: Desktop, murvo: Murvo) {
  const { main } = murvo;
  const { input, sound } = desktop;
  await murvo.start();
  await murvo.signUp();
  await input.focusWindow(await input.findWindow('name', '^Murvo$'));
  const is = (mark: string) => main.until(`document.querySelector("#home").matches("${mark}")`, { within: 30_000 });
  const text = (selector: string) =>
    main.evaluate(`document.querySelector(${JSON.stringify(selector)})?.textContent.trim() ?? null`);
  return {
    main,
    input,
    is,
    text,
    say: () => sound.speak(SPEECH),
    async pick(cell: number, value: string) {
      await main.click(`.cell:nth-child(${cell})`);
      await main.click(`.picker [data-value=${value}]`);
    },
  };
}

test('writes what is said to it, and again in another tone, and learns a correction', async ({
  desktop,
  murvo,
  service,
}) => {
  const { main, input, is, text, say, pick } = await openHome(desktop, murvo);
  await input.press('space');
  await is('.is-live');
  await say();
  await input.press('space');
  await is('.is-res');
  const heard = String(await text('.final'));
  expect(heard).toContain(HEARD);

  await pick(2, 'formal');
  await main.until('document.querySelector(".again b")');
  expect(service.control.find('/v1/rewrite').at(-1)?.json).toMatchObject({ tone: 'formal' });

  await main.click('.final');
  await input.press('End');
  await input.type(' today');
  const edited = await text('.final');
  await main.click('#u2-res-learn');
  await main.until('!document.querySelector("#u2-res-learn")');
  expect(await main.evaluate('murvo.history().then(({ items }) => items[0].final_text)')).toBe(edited);

  await main.click('#u2-res-done');
  await is(':not(.is-res)');
  await main.click('.last-open');
  expect(await text('.last-full')).toBe(edited);

  // The journal never has typed words, so a look into it must not take them from Home.
  await input.press('Escape');
  await main.click('.aa');
  await main.until('document.activeElement === document.querySelector(".comp textarea")');
  await input.type('see you on friday\n');
  await is('.is-res');
  await main.click('#u2-res-done');
  await main.evaluate('U2.show("journal")');
  await main.until('document.querySelector(".item")');
  await main.evaluate('U2.engine.records.journal.loadHistory().then(() => U2.show("home"))');
  expect(await text('.last .text')).toBe('See you on Friday');
});

test('keeps every word of the person when the service is away, refuses or answers late', async ({
  desktop,
  murvo,
  service,
}) => {
  const { main, input, is, text, say, pick } = await openHome(desktop, murvo);
  const field = 'document.querySelector(".comp textarea")';
  await main.click('.aa');
  await main.until(`document.activeElement === ${field}`);
  await input.type('see you on friday');
  service.control.script({ path: '/v1/rewrite', cut: 'after', times: 0 });
  await input.press('Return');
  await main.until('document.querySelector("#toast.is-err")', { within: 30_000 });
  await is('.is-type');
  expect(await main.evaluate(`${field}.value`)).toBe('see you on friday');

  service.control.reset();
  await main.until(`document.activeElement === ${field}`);
  await input.press('Return');
  await is('.is-res');
  expect([await text('.final'), await main.evaluate(`${field}.value`)]).toEqual(['See you on Friday', '']);

  // A refusal leaves what was typed into the text, and says why.
  // Where the text has not been uncovered yet, nobody would press.
  await main.until('document.querySelector(".final").getAnimations().length === 0');
  await main.click('.final');
  await input.press('End');
  await input.type(' at noon');
  service.control.script({ path: '/v1/rewrite', status: 503, body: { detail: 'The writer is asleep.' } });
  await pick(2, 'warm');
  await main.until('document.querySelector("#toast-t")?.textContent === "The writer is asleep."');
  expect(await text('.final')).toBe('See you on Friday at noon');

  // An answer that comes after a newer dictation changes nothing.
  service.control.script({ path: '/v1/rewrite', delayMs: 8000, body: { text: 'Too late.' } });
  await pick(2, 'firm');
  await input.hold(...bothControls);
  await is('.is-live');
  await say();
  await input.release(...bothControls);
  await is('.is-res');
  const heard = String(await text('.final'));
  expect(heard).toContain(HEARD);
  await main.until('!U2.engine.result.restyleBusy()');
  const late = 'U2.engine.home.resultData().styled';
  await new Promise((resolve) => setTimeout(resolve, 8000));
  expect([await text('.final'), await main.evaluate(late)]).toEqual([heard, heard]);
});

test('draws while it listens, and nothing at rest', async ({ desktop, murvo }) => {
  const { main, input, is } = await openHome(desktop, murvo);
  /** Frames that the page asks the display for, and pictures of what moves past them. */
  const drawnWithin = (ms: number) =>
    main.evaluate(`new Promise((resolve) => {
      const [ask, { prototype }] = [requestAnimationFrame, OffscreenCanvasRenderingContext2D];
      const wipe = prototype.clearRect;
      const drawn = { frames: 0, pictures: 0 };
      window.requestAnimationFrame = (draw) => ask((time) => { drawn.frames++; draw(time); });
      prototype.clearRect = function (...area) { drawn.pictures++; wipe.apply(this, area); };
      setTimeout(() => {
        window.requestAnimationFrame = ask;
        prototype.clearRect = wipe;
        resolve(drawn);
      }, ${ms});
    })`) as Promise<{ frames: number; pictures: number }>;
  await main.until('U2.clockInfo().awake.length === 0');
  await new Promise((resolve) => setTimeout(resolve, 2000));
  expect(await drawnWithin(2000)).toEqual({ frames: 0, pictures: 0 });

  await input.press('space');
  await is('.is-live');
  // A busy machine draws fewer; what matters is that the voice can be seen.
  expect((await drawnWithin(2000)).pictures).toBeGreaterThan(5);
  await input.press('Escape');
  await is(':not(.is-live)');
});

test('forgets what was typed with the account that is deleted', async ({ desktop, murvo }) => {
  const { main, input } = await openHome(desktop, murvo);
  await main.click('.aa');
  await main.until('document.activeElement === document.querySelector(".comp textarea")');
  await input.type('for nobody else');
  await main.until('JSON.stringify(localStorage).includes("for nobody else")');
  await main.evaluate('U2.show("settings")');
  await main.click('#set-delete');
  await main.click('#u2-confirm-yes');
  await main.until('U2.engine.account.state()?.state === "auth" && !JSON.stringify(localStorage).includes("nobody")');
});
