/*
 * Extends the desktop test with a fixture that starts the program, signs an account up through its
 * window, gives that window the focus and only then fills the account with sample data. Its
 * helpers either press keys through the desktop's input or send script text to be run inside the
 * page.
 */
import { test as plain } from '../desktop/testing';
import { sampleAccount } from '../service/data/samples';

const EMAIL = 'ada@example.org';
/**
 * Gives source text for the page, not an element. JSON.stringify keeps quotes inside a selector
 * from ending the string early.
 */
const find = (selector: string) => `document.querySelector(${JSON.stringify(selector)})`;

/** For tests of the window's screens: somebody with three weeks of use is signed in, and the window has the keyboard. */
export const test = plain
  .override('settings', { welcomed: true, uiLanguage: 'en' })
  .extend('signedIn', async ({ desktop, murvo, service }) => {
    const { main } = murvo;
    const { input } = desktop;
    await murvo.start();
    await murvo.signUp(EMAIL);
    await input.focusWindow(await input.findWindow('name', '^Murvo$'));
    // While nothing matches, `?.` gives undefined, which equals no text, so the wait goes on
    // instead of failing.
    const reads = (selector: string, text: string) =>
      main.until(`${find(selector)}?.textContent.trim() === ${JSON.stringify(text)}`);
    return {
      account: sampleAccount(service.accounts, EMAIL),
      main,
      input,
      /** One key after another. */
      async press(...keys: string[]) {
        for (const key of keys) await input.press(key);
      },
      async tab(times: number) {
        for (let count = 0; count < times; count++) await input.press('Tab');
      },
      // Does not wait: the element has to be there already, or the call throws in the page.
      focus: (selector: string) => main.evaluate(`${find(selector)}.focus()`),
      focused: (selector: string) => main.until(`document.activeElement.matches(${JSON.stringify(selector)})`),
      shows: (selector: string, count: number) =>
        main.until(`document.querySelectorAll(${JSON.stringify(selector)}).length === ${count}`),
      reads,
      toast: (text: string) => reads('#toast-t', text),
    };
  });
