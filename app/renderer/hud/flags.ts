const FLAG = /^(?:\p{Regional_Indicator}{2}|\p{Extended_Pictographic}\uFE0F?)\s*/u;

function picture(character: string): string {
  const canvas = document.createElement('canvas');
  canvas.width = canvas.height = 24;
  const context = canvas.getContext('2d');
  if (!context) return character;
  context.font = '16px sans-serif';
  context.fillText(character, 2, 18);
  return context.getImageData(0, 0, 24, 24).data.join();
}

let areDrawn: boolean | undefined;

/** A language's name. Where no font has flags, the box in place of each says nothing. */
export function languageName(label: string): string {
  // Nothing has a picture for the last private character.
  areDrawn ??= picture('🌐') !== picture('\u{10FFFD}');
  return areDrawn ? label : label.replace(FLAG, '') || label;
}
