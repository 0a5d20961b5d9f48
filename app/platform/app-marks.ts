/** The pictures of our own, for what has no icon or a poor one. */

const onSquare = (
  ground: string,
  rim: number,
  content: string,
) => `<svg xmlns="http://www.w3.org/2000/svg" width="64" height="64" viewBox="0 0 64 64">
${ground}
${rim ? `<rect x="1" y="1" width="62" height="62" rx="14" fill="none" stroke="#fff" stroke-opacity="${rim}" stroke-width="2"/>` : ''}
${content}
</svg>`;

const square = (fill: string) => `<rect width="64" height="64" rx="15" fill="${fill}"/>`;
const stroke = (colour: string, path: string) =>
  `<path d="${path}" fill="none" stroke="${colour}" stroke-width="5" stroke-linecap="round" stroke-linejoin="round"/>`;

const RAYS = [
  '23.0 10.4',
  '36.3 11.2',
  '46.7 16.2',
  '53.6 27.9',
  '53.6 36.9',
  '47.6 46.7',
  '36.0 53.6',
  '30.2 53.0',
  '18.9 50.3',
  '11.2 38.6',
  '10.4 31.5',
  '13.5 18.9',
];

const claudeCode = onSquare(
  square('#F4F0E8'),
  0,
  `<path d="${RAYS.map((end) => `M32 32L${end}`).join('')}" stroke="#D97757" stroke-width="4.4" stroke-linecap="round"/>
<circle cx="32" cy="32" r="6.2" fill="#D97757"/>`,
);

const codex = onSquare(
  square('#0B0B0C'),
  0.14,
  `${stroke('#fff', 'M15 24L25 33L15 42M29 43H41')}
<path d="M47 12Q48 18 54 19Q48 20 47 26Q46 20 40 19Q46 18 47 12Z" fill="#fff"/>`,
);

const terminal = onSquare(
  `<linearGradient id="g" x2="0" y2="1"><stop stop-color="#34373D"/><stop offset="1" stop-color="#15171A"/></linearGradient>
${square('url(#g)')}`,
  0.12,
  stroke('#C8FF3D', 'M17 22L28 32L17 42') + stroke('#F5F5F2', 'M33 43H47'),
);

const dataUrl = (svg: string) => `data:image/svg+xml;base64,${Buffer.from(svg).toString('base64')}`;

export const MARKS = { claudeCode: dataUrl(claudeCode), codex: dataUrl(codex), terminal: dataUrl(terminal) } as const;
