const PIECES = 90;
const COLOURS = ['200,255,61', '155,227,58', '243,166,74', '241,255,208', '122,204,20'];
const FALL = 0.34;
const DRAG = 0.99;
const FADES_S = 2.6;
const ENDS_S = 2.7;
const FRAME_MS = 1000 / 60;
const MOST_PIXELS = 2;

const between = (from: number, to: number) => from + Math.random() * (to - from);

const newPiece = (width: number, height: number) => ({
  x: width / 2 + between(-70, 70),
  y: height * 0.39,
  across: between(-7.5, 7.5),
  down: between(-17, -6),
  size: between(4, 10),
  angle: between(0, 6),
  turn: between(-0.2, 0.2),
  colour: COLOURS[Math.floor(Math.random() * COLOURS.length)],
});

/** One burst over the window. The pieces fall by time, so that a slow screen sees the same. */
export function throwConfetti(canvas: HTMLCanvasElement): void {
  const context = canvas.getContext('2d');
  if (!context || matchMedia('(prefers-reduced-motion: reduce)').matches) return;
  const { clientWidth: width, clientHeight: height } = canvas;
  const ratio = Math.min(MOST_PIXELS, devicePixelRatio);
  canvas.width = width * ratio;
  canvas.height = height * ratio;
  context.scale(ratio, ratio);
  const pieces = Array.from({ length: PIECES }, () => newPiece(width, height));
  const began = performance.now();
  let last = began;

  function frame(now: number) {
    if (!context) return;
    context.clearRect(0, 0, width, height);
    const seconds = (now - began) / 1000;
    if (seconds >= ENDS_S || !canvas.isConnected) return;
    const steps = Math.max(0, now - last) / FRAME_MS;
    last = now;
    const opacity = Math.max(0, 1 - seconds / FADES_S);
    for (const piece of pieces) {
      piece.down += FALL * steps;
      piece.x += piece.across * steps;
      piece.y += piece.down * steps;
      piece.across *= DRAG ** steps;
      piece.angle += piece.turn * steps;
      context.save();
      context.translate(piece.x, piece.y);
      context.rotate(piece.angle);
      context.fillStyle = `rgba(${piece.colour},${opacity})`;
      context.beginPath();
      context.moveTo(0, -piece.size);
      context.lineTo(piece.size, piece.size * 0.8);
      context.lineTo(-piece.size, piece.size * 0.8);
      context.fill();
      context.restore();
    }
    requestAnimationFrame(frame);
  }
  requestAnimationFrame(frame);
}
