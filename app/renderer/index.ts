import type { MurvoBridge } from '../shared/channels';
import { createEngine } from './engine/engine';
import { createReporter, reportUncaught } from './engine/report';
import { mountSheet } from './sheet';
import { mountWindow } from './ui2';

declare global {
  interface Window {
    readonly murvo?: MurvoBridge;
    /** Shows the engine's older panels instead of the window. */
    readonly MURVO_OLD_SHEET?: boolean;
  }
}

/** A page opened on its own, to look at it: every question stays without an answer. */
const nobody = new Proxy({ platform: 'linux', windowOpaque: true } as MurvoBridge, {
  get: (fixed, name) => Reflect.get(fixed, name) ?? (() => new Promise(() => {})),
});

const api = window.murvo ?? nobody;
const marks = document.documentElement.classList;
marks.toggle('win', api.platform === 'win32');
marks.toggle('mac', api.platform === 'darwin');
marks.toggle('opaque', api.windowOpaque);

reportUncaught(window, createReporter(api));
const engine = createEngine(api, document);
if (window.MURVO_OLD_SHEET) mountSheet(engine);
else mountWindow(engine);
engine.boot();
