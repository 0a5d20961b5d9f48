import { OAUTH_TEXTS } from './oauth-texts';

const ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };

export const esc = (value: unknown): string =>
  String(value).replace(/[&<>"']/g, (character) => ESCAPES[character] ?? '');

const STYLE = `
:root { color-scheme: dark; }
* { box-sizing: border-box; margin: 0; }
body {
  min-height: 100vh; display: grid; place-items: center; padding: 24px;
  background: #0c0c0e; color: #f3f3ed; font: 16px/1.5 system-ui, sans-serif;
}
main {
  width: min(400px, 100%); padding: 44px 36px 22px; text-align: center;
  background: #151517; border: 1px solid #222224; border-radius: 20px;
  animation: rise .5s cubic-bezier(.2, .8, .2, 1) both;
}
svg { width: 64px; height: 64px; fill: none; stroke: var(--accent); stroke-width: 3; stroke-linecap: round; }
svg circle { stroke-opacity: .25; stroke-width: 2; }
svg path { stroke-dasharray: 60; animation: draw .5s .18s ease-out both; }
h1 { margin: 22px 0 8px; font-size: 24px; font-weight: 650; letter-spacing: -.01em; }
p { color: #b4b4ad; }
footer {
  margin-top: 34px; padding-top: 18px; border-top: 1px solid #222224;
  color: #96968f; font-size: 11px; letter-spacing: .32em;
}
@keyframes rise { from { opacity: 0; transform: translateY(14px); } }
@keyframes draw { from { stroke-dashoffset: 60; } to { stroke-dashoffset: 0; } }
@media (prefers-reduced-motion: reduce) { main, svg path { animation: none; } }
`;

const CHECK = '<path d="M21 33l8 8 15-17"/>';
const CROSS = '<path d="M23 23l18 18M41 23L23 41"/>';

const hasTexts = (language: string): language is keyof typeof OAUTH_TEXTS => Object.hasOwn(OAUTH_TEXTS, language);

/** One file that needs nothing else: the listener that serves it is gone a moment later. */
export function oauthResultPage(ok: boolean, language: string): string {
  const { signedIn, cancelled } = OAUTH_TEXTS[hasTexts(language) ? language : 'en'];
  const { title, line } = ok ? signedIn : cancelled;
  return `<!doctype html>
<html lang="${esc(language || 'en')}" style="--accent: ${ok ? '#c8ff3d' : '#ff6a4d'}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta name="color-scheme" content="dark">
<title>Murvo</title>
<style>${STYLE}</style>
</head>
<body>
<main>
<svg viewBox="0 0 64 64" aria-hidden="true"><circle cx="32" cy="32" r="30"/>${ok ? CHECK : CROSS}</svg>
<h1>${esc(title)}</h1>
<p>${esc(line)}</p>
<footer>MURVO</footer>
</main>
</body>
</html>
`;
}
