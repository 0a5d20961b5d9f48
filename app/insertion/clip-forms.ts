/** What makes a clip whole again for the programs that it may be pasted into, beside its text. */
export const FORMS = [
  'image/png',
  'text/html',
  'text/rtf',
  'text/uri-list',
  'x-special/gnome-copied-files',
  'application/x-kde-cutselection',
  'chromium/x-web-custom-data',
];
/** By it password managers ask for their clips not to be kept. */
export const HINT = 'x-kde-passwordManagerHint';
