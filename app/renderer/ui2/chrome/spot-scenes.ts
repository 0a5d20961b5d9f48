/** What the scenes are drawn with; sizes are in display units. */
export interface Pen {
  readonly context: CanvasRenderingContext2D;
  readonly width: number;
  readonly height: number;
  /** The part of the scene that is picked. */
  readonly picked: number;
}

/** Draws a scene as it is at a time from 0 to 1. */
export type Scene = (pen: Pen, time: number) => void;

type Colour = readonly [red: number, green: number, blue: number];
const SURFACE: Colour = [244, 245, 238];
const EDGE: Colour = [224, 227, 212];
const INK: Colour = [42, 46, 34];
const DIM: Colour = [154, 160, 141];
const LIME: Colour = [87, 193, 19];
const WHITE: Colour = [255, 255, 255];

const phase = (time: number, from: number, to: number) => Math.min(1, Math.max(0, (time - from) / (to - from)));
const mix = (from: Colour, to: Colour, share: number): Colour => {
  const channel = (index: 0 | 1 | 2) => Math.round(from[index] + (to[index] - from[index]) * share);
  return [channel(0), channel(1), channel(2)];
};
const css = ([red, green, blue]: Colour, opacity = 1) => `rgba(${red}, ${green}, ${blue}, ${opacity})`;

function box(
  { context }: Pen,
  x: number,
  y: number,
  width: number,
  height: number,
  radius: number,
  fill: string,
  edge = '',
) {
  context.beginPath();
  context.roundRect(x, y, Math.max(0, width), Math.max(0, height), radius);
  context.fillStyle = fill;
  context.fill();
  if (!edge) return;
  context.strokeStyle = edge;
  context.stroke();
}
/** Stands for a line of text. */
const line = (pen: Pen, x: number, y: number, width: number, colour: Colour, opacity = 1) =>
  box(pen, x, y, width, 3.5, 2, css(colour, opacity));

/** Person, clipboard, dictionary, pen, waveform, spark and microphone, on a square from -1 to 1. */
const GLYPHS = [
  'M.4-.5A.4.4 0 1 1-.4-.5.4.4 0 1 1 .4-.5M-.8.9A.8.8 0 0 1 .8.9',
  'M-.7-.8H.7V1H-.7zM-.3-1H.3V-.6H-.3z',
  'M-.8-.9H.8V.9H-.8zM-.4-.3H.4M-.4.2H.4',
  'M-.8.8.7-.7M.4-1 1-.4',
  'M-.9-.22V.22M-.45-.42V.42M0-.6V.6M.45-.42V.42M.9-.22V.22',
  'M0-1 .25-.25 1 0 .25.25 0 1-.25.25-1 0-.25-.25z',
  'M-.35-.6A.35.35 0 0 1 .35-.6V0A.35.35 0 0 1-.35 0zM-.7.1A.7.7 0 0 0 .7.1M0 .8V1',
];

function glyph({ context }: Pen, index: number, x: number, y: number, size: number, colour: Colour) {
  context.save();
  context.translate(x, y);
  context.scale(size, size);
  context.lineWidth = 1.4 / size;
  context.strokeStyle = css(colour);
  context.stroke(new Path2D(GLYPHS[index]));
  context.restore();
}

const fillOf = (share: number, most: number) => css(mix(SURFACE, LIME, share * most));
const edgeOf = (share: number) => css(share > 0.4 ? LIME : EDGE);

export const SCENES = {
  toolbar(pen, time) {
    const { context, width, height, picked } = pen;
    box(pen, 0.7, 0.7, width - 1.4, 28, 9, css(WHITE), css(EDGE));
    const press = phase(time, 0.25, 0.45);
    GLYPHS.forEach((_, index) => {
      const x = (width / 7) * (index + 0.5);
      const share = index === picked ? press : 0;
      glyph(pen, index, x, 14.7, 5 * (1 + 0.15 * share), share > 0.5 ? LIME : DIM);
      if (share === 0) return;
      context.beginPath();
      context.arc(x, 14.7, 10.5, 0, 2 * Math.PI);
      context.strokeStyle = css(LIME, share);
      context.stroke();
    });
    const answer = phase(time, 0.45, 0.7);
    box(pen, 0, 36, width, (height - 36) * answer, 6, css(LIME, 0.1 * answer));
    line(pen, 6, 42, 0.8 * width * answer, LIME, 0.7);
    line(pen, 6, 51, 0.64 * width * answer, LIME, 0.5);
  },
  chips(pen, time) {
    const { width, picked } = pen;
    let [x, y] = [0, 1];
    [0.3, 0.24, 0.34, 0.26, 0.3, 0.22].forEach((part, index) => {
      const chip = part * width;
      if (x + chip > width) [x, y] = [0, y + 24];
      const share = index === picked ? phase(time, 0.3, 0.5) : 0;
      box(pen, x, y, chip, 18, 9, fillOf(share, 0.6), edgeOf(share));
      line(pen, x + 8, y + 7.2, chip - 16, share > 0.5 ? INK : DIM);
      x += chip + 5;
    });
    line(pen, 0, y + 26, 0.78 * width * phase(time, 0.55, 0.8), LIME, 0.8);
  },
  pill(pen, time) {
    const { width } = pen;
    const pill = 0.62 * width;
    const left = (width - pill) / 2;
    const change = phase(time, 0.35, 0.6);
    box(pen, left, 1, pill, 24, 12, css(WHITE), css(EDGE));
    line(pen, left + 12, 11, 0.16 * pill, DIM);
    line(pen, left + pill * 0.6, 11, pill * (0.16 + 0.1 * change), mix(DIM, LIME, change));
    const text = phase(time, 0.5, 0.85);
    line(pen, 0, 36, 0.9 * width * text, LIME, 0.8);
    line(pen, 0, 46, 0.65 * width * text, LIME, 0.6);
  },
  search(pen, time) {
    const { context, width } = pen;
    box(pen, 0.7, 0.7, width - 1.4, 20, 8, css(WHITE), css(EDGE));
    context.strokeStyle = css(DIM);
    context.stroke(new Path2D('M16 10A4 4 0 1 1 8 10 4 4 0 1 1 16 10M15 13 18 16'));
    line(pen, 24, 9, 0.45 * width * phase(time, 0.05, 0.4), INK);
    [0.7, 0.58, 0.46].forEach((part, index) => {
      const hit = phase(time, 0.45 + 0.12 * index, 0.6 + 0.12 * index);
      box(pen, 0, 26 + 15 * index, width, 13 * hit, 4, css(LIME, 0.1 * hit));
      line(pen, 6, 31 + 15 * index, part * width * hit, LIME, 0.8 * hit);
    });
  },
  bars(pen, time) {
    const { width, height } = pen;
    const bar = (width - 30) / 7;
    [0.45, 0.7, 0.35, 0.9, 0.6, 0.8, 0.5].forEach((part, index) => {
      const tall = part * height * phase(time, 0.1 + 0.06 * index, 0.5 + 0.06 * index);
      box(pen, index * (bar + 5), height - tall, bar, tall, 3, css(index === 3 ? LIME : mix(DIM, LIME, 0.3)));
    });
  },
  toggle(pen, time) {
    const { context, width } = pen;
    const on = phase(time, 0.3, 0.5);
    const left = (width - 40) / 2;
    box(pen, left, 2, 40, 22, 11, css(mix(DIM, LIME, on)));
    context.beginPath();
    context.arc(left + 11 + 18 * on, 13, 8, 0, 2 * Math.PI);
    context.fillStyle = css(WHITE);
    context.fill();
    const history = 1 - phase(time, 0.5, 0.85);
    line(pen, 0.1 * width, 36, 0.8 * width, DIM, history);
    line(pen, 0.1 * width, 46, 0.6 * width, DIM, history);
  },
  cards(pen, time) {
    const { width, picked } = pen;
    const card = (width - 12) / 3;
    for (let index = 0; index < 3; index++) {
      const share = index === picked ? phase(time, 0.35, 0.6) : 0;
      const x = index * (card + 6);
      box(pen, x + 0.7, 8, card - 1.4, 36, 8, fillOf(share, 0.6), edgeOf(share));
      line(pen, x + 8, 18, card * 0.6, share > 0.4 ? INK : DIM);
      line(pen, x + 8, 28, card * 0.4, DIM);
    }
  },
  text(pen, time) {
    const { width } = pen;
    const faint = 1 - 0.8 * phase(time, 0.35, 0.7);
    let x = 0;
    for (const part of [0.34, 0.18, 0.28]) {
      line(pen, x, 6, part * width, DIM, faint);
      x += part * width + 8;
    }
    [0.92, 0.74, 0.56].forEach((part, index) => {
      const written = phase(time, 0.4 + 0.1 * index, 0.6 + 0.1 * index);
      line(pen, 0, 22 + 11 * index, part * width * written, LIME, 0.8 * written);
    });
  },
  hotkey(pen, time) {
    const { width } = pen;
    const press = phase(time, 0.2, 0.35);
    const key = 0.34 * width;
    box(pen, 0.7, 2 + 2 * press, key, 24, 6, fillOf(press, 0.5), edgeOf(press));
    line(pen, key * 0.25, 12 + 2 * press, key * 0.5, press > 0.5 ? INK : DIM);
    const typed = phase(time, 0.4, 0.85);
    box(pen, key + 10, 2, width - key - 11, 26, 6, css(WHITE), css(EDGE));
    line(pen, key + 18, 13, (width - key - 30) * typed, LIME, 0.35 + 0.4 * typed);
    [0.85, 0.65].forEach((part, index) => {
      const shown = phase(time, 0.55 + 0.12 * index, 0.75 + 0.12 * index);
      line(pen, 0, 38 + 10 * index, part * width * shown, LIME, 0.7 * shown);
    });
  },
} satisfies Record<string, Scene>;
