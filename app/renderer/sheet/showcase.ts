/*
 * Rotates through feature pictures with captions. `renderShowcase` starts or stops the timer and
 * has to be called again whenever tab, home state, menu or window activity changes; `view` checks
 * the same condition itself when drawn.
 */
import { html } from 'lit-html';
import type { TextKey } from '../../texts';
import { type Scene, sceneView } from './scenes';
import { type Sheet, when } from './sheet';

const SHOW_SCENES: readonly (readonly [scene: Scene, caption: TextKey])[] = [
  ['paste', 'setInsertPaste'],
  ['translate', 'spotTranslate'],
  ['voice', 'spotVoice'],
  ['tone', 'spotTone'],
  ['role', 'spotRole'],
  ['audience', 'spotAudience'],
  ['clipboard', 'spotClipboard'],
  ['words', 'spotDictionary'],
  ['hotkey', 'spotDesktop'],
  ['learn', 'spotLearns'],
];
const SHOW_EVERY_MS = 13_000;

/** One feature at a time, while the home is at rest and somebody looks at it. */
export function createShowcase({ engine, text, redraw }: Sheet, isMenuOpen: () => boolean) {
  const { activity, home, panels } = engine;
  let showIndex = 0;
  let showTimer: ReturnType<typeof setInterval> | undefined;

  const showcaseWanted = () =>
    panels.currentTab() === 'dictate' &&
    ['idle', 'result'].includes(home.homeState()) &&
    !isMenuOpen() &&
    activity.windowActive();

  return {
    /** Decides anew whether it runs. */
    renderShowcase() {
      if (!showcaseWanted()) {
        // Stopping keeps `showIndex`, so the show later resumes at the same scene.
        clearInterval(showTimer);
        showTimer = undefined;
      }
      // `??=` leaves a running timer alone, so repeated calls neither stack intervals nor restart
      // the 13 seconds.
      showTimer ??= showcaseWanted()
        ? setInterval(() => {
            // With ten scenes, index 9 is followed by 0.
            showIndex = (showIndex + 1) % SHOW_SCENES.length;
            redraw();
          }, SHOW_EVERY_MS)
        : undefined;
    },
    view() {
      const [scene, caption] = SHOW_SCENES[showIndex] ?? (['paste', 'setInsertPaste'] as const);
      return when(
        showcaseWanted(),
        () =>
          html`<figure id="show">${sceneView(scene)}<figcaption id="show-cap">${text(caption)}</figcaption></figure>`,
      );
    },
  };
}
