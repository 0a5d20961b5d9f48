/*
 * Follows one person through the voice screen and on to the journal: first the voice is enrolled,
 * then a text is dictated and said, and at last a voice message is dragged into an editor. The
 * speech is really played and recorded, while the service's answers about the voice are scripted.
 * Each step builds on the one before, so the order matters.
 */
import { expect } from 'vitest';
import { SPEECH } from '../desktop/sound';
import { test } from '../desktop/testing';
import { until } from '../desktop/until';
import { sampleAccount } from '../service/data/samples';
import { cannotHear } from '../service/testing';

const EMAIL = 'ada@example.org';

test.override({ settings: { welcomed: true, uiLanguage: 'en' } });

test.skipIf(cannotHear())(
  'records the person’s voice, says a dictated text, and hands a voice message to another program',
  async ({ desktop, murvo, service }) => {
    const { main } = murvo;
    const { input, session, sound } = desktop;
    await murvo.start();
    await murvo.signUp(EMAIL);
    sampleAccount(service.accounts, EMAIL);
    const toast = (text: string) =>
      main.until(`document.querySelector('#toast-t')?.textContent.startsWith(${JSON.stringify(text)})`);

    await main.evaluate('U2.show("voicemsg")');
    await main.until('document.querySelector("#vx-record")');
    // The first click only brings up the question of consent. Recording begins with the click
    // after `.agree`.
    await main.click('#vx-record');
    await toast('This is my own voice');
    await main.click('.agree');
    await main.click('#vx-record');
    await main.until('document.querySelector("#vx-timer")');
    // Stopped as soon as the timer shows, so there is too little sound to use.
    await main.click('#vx-record');
    await toast('Too short');
    const mine = { enrolled: true, ready: true, state: 'ready', created_at: '2026-01-07T10:00:00Z' };
    const own = { id: 'own', name: 'ada', provider: 'own' };
    // Both answers have to be ready before the recording ends, since that is when it is sent.
    service.control.script(
      { path: '/v1/voice/enroll', body: mine },
      { path: '/v1/voice/voices', body: { voices: [own], selected: 'own' } },
    );
    await main.click('#vx-record');
    await main.until('document.querySelector("#vx-timer")');
    // Said four times so that this recording is long enough.
    for (let times = 0; times < 4; times++) await sound.speak(SPEECH);
    await main.click('#vx-record');
    // The day comes from `created_at` in the scripted answer, so the page has to have taken that
    // answer in.
    await main.until('document.querySelector("#vx-own")?.textContent.includes("January 7")');
    // One request for two recordings: the short one was not sent.
    expect(service.control.find('/v1/voice/enroll')).toHaveLength(1);

    await main.click('#vx-speak');
    // Speech played before the recorder runs would lose its beginning.
    await main.until('U2.engine.recording.recorder.isRecording()');
    await sound.speak(SPEECH);
    await main.click('#vx-speak');
    const text = 'document.querySelector("#vx-text").value';
    await main.until(`${text}.startsWith('Go forward')`);
    // Only the first try is refused. The text has to stay in the field, so that the second click
    // can say it.
    service.control.script({ path: '/v1/voice/say', status: 503, body: { detail: 'The voice is asleep.' } });
    await main.click('#vx-say');
    await toast('The voice is asleep.');
    expect(await main.evaluate(text)).toMatch(/^Go forward/);
    await main.click('#vx-say');
    await main.click('.clip .play');
    await main.until('document.querySelector(".clip .play").getAttribute("aria-label") === "Pause"');
    // The label changes back without a click, so the clip has played to its end.
    await main.until('document.querySelector(".clip .play").getAttribute("aria-label") === "Play"');

    const editor = await desktop.openEditor();
    // The editor covers the first 500 pixels across and the other window begins at 520, so neither
    // hides the other during the drag.
    await session.run('xdotool', ['windowsize', editor.window, '500', '500', 'windowmove', editor.window, '0', '0']);
    const window = await input.findWindow('name', '^Murvo$');
    await session.run('xdotool', ['windowmove', window, '520', '60']);
    await input.focusWindow(window);
    await main.evaluate('U2.show("journal")');
    await main.click('.item .open');
    await main.click('[data-act=voice]');
    await main.until('document.querySelector(".vc-hint")');
    const { x, y } = await input.windowArea(window);
    // These numbers count from the page's corner; the window's place is added below to get a point
    // on the screen.
    const head = (await main.evaluate(
      `(({ x, y }) => ({ x, y }))(document.querySelector('.vc-title').getBoundingClientRect())`,
    )) as {
      x: number;
      y: number;
    };
    await input.movePointer(x + head.x + 20, y + head.y + 8);
    await input.holdButton('left');
    // A drag begins only when the pointer moves with the button down, so it goes in small steps,
    // from 4 to 40 pixels.
    for (const by of [4, 12, 24, 40]) await input.movePointer(x + head.x + 20 + by, y + head.y + 8);
    // Each try moves the pointer again, since a resting one tells the window below nothing. The
    // point looked at lies 22 pixels right of it and below, where the dragged picture shows over
    // the white editor.
    await until('the drag', async () => {
      await input.movePointer(280, 250);
      await input.movePointer(300, 250);
      return desktop.picture().colourAt(322, 272) !== '#ffffff';
    });
    for (const across of [310, 320, 330]) await input.movePointer(across, 250);
    await input.releaseButton('left');
    // It opens the file, and asks how to read something that is no text.
    await input.findWindow('name', '^Mousepad$');
  },
);
