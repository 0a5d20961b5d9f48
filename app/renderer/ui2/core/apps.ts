import { html, nothing, type TemplateResult } from 'lit-html';
import type { HistoryApp } from '../../../shared/records';
import { ask } from '../../kit/ask';
import { hid } from '../../records/journal';
import type { Join } from '../u2';

/** A program that a text went into; its letter on its colour stands for it where there is no icon. */
export interface AppLook {
  name: string;
  c: string;
  l: string;
  icon: string | null;
}

export interface DictationFacts {
  ear: 'cloud' | 'local';
  ms: number;
  earMs: number;
  writerMs: number;
}

declare module '../u2' {
  interface U2 {
    /** Reads again which program each dictation went into. */
    loadApps(): Promise<void>;
    appOf(journalId: string): AppLook;
    /** Where a dictation was heard and how long it took; null when nobody noted it. */
    factsOf(journalId: string): DictationFacts | null;
    /** All that is known, by `hid(journal id)`. */
    histApps(): Readonly<Record<string, HistoryApp>>;
    /** The program's icon, or its letter. */
    appIco(app: AppLook, classes?: string): TemplateResult;
    /** The same on its ground. */
    appAva(app: AppLook, classes?: string): TemplateResult;
    appTag(app: AppLook): TemplateResult;
    speedTag(journalId: string): TemplateResult | typeof nothing;
  }
}

export const MURVO_APP: AppLook = { name: 'Murvo', c: '#7acc14', l: 'M', icon: null };

/** It goes into a style as it is. */
export const COLOUR = /^#[0-9a-f]{6}$/i;

/** The main process notes the program only after the text was put there. */
const NOTED_AFTER_MS = 600;
const NOTED_SURELY_AFTER_MS = 1500;

type Given = 'loadApps' | 'appOf' | 'factsOf' | 'histApps' | 'appIco' | 'appAva' | 'appTag' | 'speedTag';

export const joinApps: Join<Given> = ({ api, engine, emit, on, ic, fmtS }) => {
  let apps: Readonly<Record<string, HistoryApp>> = {};
  let icons: Readonly<Record<string, string | null>> = {};

  async function loadApps() {
    const answer = await ask(() => api.historyApps());
    if (!answer?.ok || !answer.apps) return;
    apps = Object.fromEntries(Object.entries(answer.apps).map(([id, app]) => [hid(id), app]));
    icons = { ...icons, ...answer.icons };
    emit('apps');
  }

  function appOf(journalId: string): AppLook {
    const app = apps[hid(journalId)];
    if (!app?.name) return MURVO_APP;
    const c = COLOUR.test(app.c ?? '') ? String(app.c) : MURVO_APP.c;
    return { name: app.name, c, l: app.l ?? '', icon: (app.cls && icons[app.cls]) || null };
  }

  function factsOf(journalId: string): DictationFacts | null {
    const app = apps[hid(journalId)];
    if (!app?.ear) return null;
    return { ear: app.ear, ms: app.ms ?? 0, earMs: app.earMs ?? 0, writerMs: app.writerMs ?? 0 };
  }

  const appIco = (app: AppLook, classes = 'app-img') =>
    app.icon ? html`<img class=${classes} src=${app.icon} alt="" />` : html`${app.l || '?'}`;

  const appAva = (app: AppLook, classes = '') => html`
    <span class="ava app-ico ${app.icon ? 'has-img' : ''} ${classes}" .style=${app.icon ? '' : `background: ${app.c}`}>${appIco(app)}</span>`;

  engine.recording.onDictated(() => setTimeout(loadApps, NOTED_AFTER_MS));
  on('result', () => setTimeout(loadApps, NOTED_SURELY_AFTER_MS));
  on('screen', (name) => void (name === 'journal' && loadApps()));
  on('active', loadApps);

  return {
    loadApps,
    appOf,
    factsOf,
    histApps: () => apps,
    appIco,
    appAva,
    appTag: (app) => html`<span class="app-tag">${appAva(app)}${app.name}</span>`,
    speedTag(journalId) {
      const facts = factsOf(journalId);
      if (!facts?.ms) return nothing;
      return html`<span class="speed tag num">${ic(facts.ear === 'local' ? 'bolt' : 'cloud', 'sm')} ${fmtS(facts.ms)}</span>`;
    },
  };
};
