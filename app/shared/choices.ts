/** How a finished text can be written. */
export const WRITTEN_TONES = ['none', 'formal', 'casual', 'warm', 'firm', 'concise', 'my_voice'] as const;
/** A dictation can also stay word for word as it was said. */
export const TONES = ['none', 'verbatim', ...WRITTEN_TONES.slice(1)] as const;

/** For whom it is written; the person's own people come behind them. */
export const AUDIENCES = [
  ...(['none', 'boss', 'client', 'colleague'] as const),
  ...(['friend', 'family', 'partner', 'official'] as const),
] as const;
