import { type Fill, filled, float32, int32 } from './bytes';

const STATE = 32;
const VOCABULARY = 51_865;
const SOUND_CONTEXT = 1500;
const TEXT_CONTEXT = 448;
const MELS = 80;
const HALF = 1;
/** As half-precision numbers. */
const ONE = 0x3c00;
const TEN = 0x4900;

/** Numbers that Whisper gives to what is no word. */
const END = 50_257;
const START = 50_258;
const FIRST_LANGUAGE = 50_259;
const TRANSCRIBE = 50_359;
const NO_TIMES = 50_363;
const FIRST_TIME = 50_364;

const LANGUAGES = { en: 0, zh: 1, de: 2 };

/**
 * A Whisper model that the real library loads, and that hears the same words in whatever it is given, silence too: each
 * word makes the next one certain.
 */
export function whisperModel(
  words: readonly string[] = [' hello', ' from', ' the', ' test', ' model.'],
  language: keyof typeof LANGUAGES = 'en',
): Buffer {
  const parts: Buffer[] = [];
  const tensor = (name: string, shape: number[], precision = 0, fill: number | Fill = 0) => {
    const size = shape.reduce((all, next) => all * next);
    const numbers = precision === HALF ? new Uint16Array(size) : new Float32Array(size);
    parts.push(int32(shape.length, name.length, precision, ...shape), Buffer.from(name), filled(numbers, fill));
  };
  const norm = (name: string, weight = 1) => {
    tensor(`${name}.weight`, [STATE], 0, weight);
    tensor(`${name}.bias`, [STATE]);
  };
  const attention = (name: string) => {
    norm(`${name}_ln`);
    for (const part of ['query', 'key', 'value', 'out']) {
      tensor(`${name}.${part}.weight`, [STATE, STATE], HALF);
      if (part !== 'key') tensor(`${name}.${part}.bias`, [STATE]);
    }
  };
  const layer = (name: string, first: number | Fill = 0, second: number | Fill = 0) => {
    norm(`${name}.mlp_ln`);
    tensor(`${name}.mlp.0.weight`, [STATE, 4 * STATE], HALF, first);
    tensor(`${name}.mlp.0.bias`, [4 * STATE]);
    tensor(`${name}.mlp.2.weight`, [4 * STATE, STATE], HALF, second);
    tensor(`${name}.mlp.2.bias`, [STATE]);
    attention(`${name}.attn`);
  };

  const magic = 0x67676d6c;
  parts.push(int32(magic, VOCABULARY, SOUND_CONTEXT, STATE, 1, 1, TEXT_CONTEXT, STATE, 1, 1, MELS, HALF));
  parts.push(int32(MELS, 201), float32(...new Array<number>(MELS * 201).fill(1e-3)));
  const letters = Array.from({ length: 94 }, (_, index) => String.fromCharCode(33 + index));
  const vocabulary = ['!', ...words, ...letters, ' '].map((word) => Buffer.from(word));
  parts.push(int32(vocabulary.length), ...vocabulary.flatMap((word) => [int32(word.length), word]));

  // One link after another; some have more than one form.
  const said = words.map((_, index) => [index + 1]);
  const chain = [[START], [FIRST_LANGUAGE + LANGUAGES[language]], [TRANSCRIBE, NO_TIMES], [FIRST_TIME], ...said];
  chain.push([FIRST_TIME + 50], [END]);

  tensor('encoder.positional_embedding', [STATE, SOUND_CONTEXT]);
  tensor('encoder.conv1.weight', [3, MELS, STATE], HALF);
  tensor('encoder.conv1.bias', [1, STATE]);
  tensor('encoder.conv2.weight', [3, STATE, STATE], HALF);
  tensor('encoder.conv2.bias', [1, STATE]);
  norm('encoder.ln_post');
  layer('encoder.blocks.0');
  tensor('decoder.positional_embedding', [STATE, TEXT_CONTEXT]);
  tensor('decoder.token_embedding.weight', [STATE, VOCABULARY], HALF, (numbers) => {
    for (const [link, forms] of chain.entries()) for (const token of forms) numbers[token * STATE + link] = ONE;
  });
  norm('decoder.ln', 8);
  layer(
    'decoder.blocks.0',
    (numbers) => {
      for (let link = 0; link < STATE; link++) numbers[link * STATE + link] = ONE;
    },
    (numbers) => {
      for (let link = 0; link + 1 < STATE; link++) numbers[(link + 1) * 4 * STATE + link] = TEN;
    },
  );
  attention('decoder.blocks.0.cross_attn');
  return Buffer.concat(parts);
}
