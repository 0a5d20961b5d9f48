import { html } from 'lit-html';
import { icon } from './sheet';

type Icon = Parameters<typeof icon>[0];

/** Small pictures that move: a voice, what Murvo does with it, and the text. They hold no words and take on the theme. */
const SCENES = {
  paste: 'arrow',
  type: 'pen',
  copy: 'clip',
  translate: 'globe',
  voice: 'speaker',
  tone: 'tone',
  role: 'role',
  audience: 'people',
  clipboard: 'dup',
  words: 'book',
  hotkey: 'bolt',
  learn: 'sparkle',
} as const satisfies Record<string, Icon>;

export type Scene = keyof typeof SCENES;

export const sceneView = (scene: Scene) => html`
  <div class="scene is-${scene}" aria-hidden="true">
    <span class="scene-voice"><i></i><i></i><i></i><i></i><i></i></span>
    ${icon(SCENES[scene], 'lg')}
    <span class="scene-text"><i></i><i></i><i></i></span>
  </div>`;
