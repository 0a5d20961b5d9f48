import { NAMES } from './languages';

export const END_OF_TURN = '<end_of_turn>';
export const START_OF_TURN = '<start_of_turn>';

/** The model's own form of a turn. The instruction keeps a line as short as what was said, for a voice that reads it. */
export function prompt(src: string, tgt: string, text: string): string {
  const source = NAMES[src];
  const target = NAMES[tgt];
  return `${START_OF_TURN}user
You are a professional ${source} (${src}) to ${target} (${tgt}) simultaneous interpreter. Convey exactly what is said, in plain spoken ${target}, as briefly as the meaning allows: no added words, no explanations, nothing that was not said.
Produce only the ${target} translation, without any additional explanations or commentary. Please translate the following ${source} text into ${target}:


${text.trim()}${END_OF_TURN}
${START_OF_TURN}model
`;
}

const MOST_TOKENS = 480;

/** The most tokens that a translation may take. With more room the model ends a sentence that was cut off. */
export function outCap(text: string): number {
  const cjk = text.match(/[\u3040-\u30ff\u4e00-\u9fff\uac00-\ud7af]/g)?.length ?? 0;
  return Math.min(MOST_TOKENS, 32 + Math.ceil((8 * (text.length - cjk) + 25 * cjk) / 10));
}
