import type { Engine } from '../engine/engine';
import type { Bus } from './events';

/**
 * The one record that the modules of the window share. How a module joins:
 *
 * 1. It says what it gives to the others, in its own file:
 *      declare module '../u2' { interface U2 { toast(text: string): void } }
 * 2. It exports a function that takes `U2` and returns just that (or nothing):
 *      export const joinToast: Join<'toast'> = (u2) => ({ toast(text) { … } });
 * 3. It adds the function to the list in its folder's `index.ts` (`ui2/home`, `ui2/onboarding`, `ui2/screens` …).
 *
 * The functions run once, in the order of the lists, before anything is on screen. What an earlier module gave can be
 * used at once; a later one's members only in handlers. Subscribe with `u2.on(…)`: when all have joined, the first
 * `active`, `ob`, `obPanel` and `screen` come.
 *
 * A screen has a folder in `ui2/screens` and is made with `createScreen` (`ui2/core/screen`): it draws while it is on
 * view, and again in a new language; until it is built, its title stands in its place. What the account keeps comes from
 * `u2.engine.records`, one store for each thing. The first launch draws into `u2.obRoot`.
 *
 * What is there for all: words `u2.tr('Главная')`, icons `u2.ic('clock', 'sm')`, the voice's ribbon and sign as
 * `<use href="#ribbon">` and `<use href="#mark">`, `u2.toast`, `u2.confirm`, modal sheets `u2.makeSheet`, pop-ups
 * `u2.openPop`, endless drawing `u2.clock.add`; a `title` becomes a tooltip in the window's look. Numbers, days and times are
 * written by `u2.fmtN`, `u2.dayOf` and `u2.hm`. Why a request failed is told by `u2.complain(answer, u2.tr('Не удалось …'))`, or
 * by `reasonOf` of `kit/reason` elsewhere than in the toast, never by the answer's bare `message`.
 *
 * For screens: `u2.blank` where there is nothing to show, `editable` (`kit/editable`) for a text that is corrected in place,
 * `createLongList` (`ui2/core/long-list`) for hundreds of rows, `byDay` (`ui2/core/day-groups`) for a list by days,
 * `createTail` (`kit/tail`) for one that grows at its end, `.page.is-long` for a page that scrolls as a whole, `.grows` round a
 * field that is as high as its text, `.compose` for a box to write in.
 *
 * What the engine knows and does is read from `u2.engine`: settings and account from `engine.account`, the six choices
 * from `engine.choices`, the last result from `engine.home`. A value that sets a style goes through a property
 * (`.style=${'width: 40%'}`): the page allows no style attributes.
 */
export interface U2 extends Bus {
  readonly engine: Engine;
  readonly api: Engine['api'];
}

/** `Join<'toast' | 'confirm'>` is a module that gives these two members, `Join` one that gives none. */
export type Join<Given extends keyof U2 = never> = (u2: U2) => Pick<U2, Given>;
