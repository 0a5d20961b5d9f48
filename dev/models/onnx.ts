/** A file of the speech toolkit: protocol buffers, written by hand. */

const FLOAT = 1;
const INT32 = 6;
const INT64 = 7;

type Part = string | Buffer;

function packed(value: number | bigint): Buffer {
  let rest = BigInt.asUintN(64, BigInt(value));
  const bytes: number[] = [];
  do {
    const byte = Number(rest & 127n);
    rest >>= 7n;
    bytes.push(rest ? byte | 128 : byte);
  } while (rest);
  return Buffer.from(bytes);
}

const number = (field: number, value: number) => Buffer.concat([packed(field << 3), packed(value)]);

function record(field: number, ...parts: (Part | Part[])[]): Buffer {
  const content = Buffer.concat(parts.flat().map((part) => Buffer.from(part)));
  return Buffer.concat([packed((field << 3) | 2), packed(content.length), content]);
}

/** `shape`: a name stands for any length. */
function port(field: 11 | 12, name: string, type: number, shape: (number | string)[]): Buffer {
  const lengths = shape.map((length) => record(1, typeof length === 'string' ? record(2, length) : number(1, length)));
  return record(field, record(1, name), record(2, record(1, number(1, type), record(2, lengths))));
}
const input = (name: string, type: number, shape: (number | string)[]) => port(11, name, type, shape);
const output = (name: string, type: number, shape: (number | string)[]) => port(12, name, type, shape);

const constant = (name: string, type: number, shape: number[], numbers: Float32Array | BigInt64Array) =>
  record(
    5,
    shape.map((length) => number(1, length)),
    number(2, type),
    record(8, name),
    record(9, Buffer.from(numbers.buffer)),
  );

function node(
  operation: string,
  inputs: string[],
  outputs: string[],
  settings: Record<string, number | number[]> = {},
) {
  const set = Object.entries(settings).map(([name, value]) =>
    Array.isArray(value)
      ? record(
          5,
          record(1, name),
          value.map((item) => number(8, item)),
          number(20, 7),
        )
      : record(5, record(1, name), number(3, value), number(20, 2)),
  );
  const ends = [...inputs.map((name) => record(1, name)), ...outputs.map((name) => record(2, name))];
  return record(1, ends, record(4, operation), set);
}

function model(parts: Buffer[], notes: Record<string, string | number> = {}): Buffer {
  const told = Object.entries(notes).map(([name, value]) => record(14, record(1, name), record(2, String(value))));
  return Buffer.concat([
    number(1, 8),
    record(7, record(2, 'g'), parts),
    record(8, record(1, ''), number(2, 13)),
    ...told,
  ]);
}

const tokenList = (tokens: readonly string[]) =>
  Buffer.from(tokens.map((token, index) => `${token} ${index}\n`).join(''));

/** A Parakeet recognizer that says its words when it hears sound, and nothing for silence. By file name. */
export function parakeetModel(words: readonly string[] = ['▁hello', '▁from', '▁the', '▁test', '▁model.']) {
  const tokens = words.length + 2;
  const blank = tokens - 1;
  /** Behind the tokens stand the lengths that a word may have, none to four. */
  const answers = tokens + 5;

  const next = new Float32Array(tokens * answers);
  for (let token = 0; token < tokens; token++) {
    const following = token === blank ? 1 : token < words.length ? token + 1 : blank;
    next[token * answers + following] = 10;
    next[token * answers + tokens + 4] = 10;
  }
  const quiet = new Float32Array(answers);
  quiet[blank] = 100;

  return {
    'tokens.txt': tokenList(['<unk>', ...words, '<blk>']),
    'encoder.int8.onnx': model(
      [
        node('ReduceMax', ['audio_signal'], ['outputs'], { axes: [1], keepdims: 1 }),
        node('Identity', ['length'], ['encoded_lengths']),
        input('audio_signal', FLOAT, [1, 'F', 'T']),
        input('length', INT64, [1]),
        output('outputs', FLOAT, [1, 1, 'T']),
        output('encoded_lengths', INT64, [1]),
      ],
      {
        vocab_size: tokens - 1,
        subsampling_factor: 8,
        normalize_type: '',
        pred_rnn_layers: 1,
        pred_hidden: 1,
        url: 'tdt',
        feat_dim: 80,
      },
    ),
    'decoder.int8.onnx': model([
      node('Gather', ['next', 'targets'], ['outputs']),
      node('Identity', ['target_length'], ['prednet_lengths']),
      node('Identity', ['h'], ['h2']),
      node('Identity', ['c'], ['c2']),
      constant('next', FLOAT, [tokens, answers], next),
      input('targets', INT32, [1, 1]),
      input('target_length', INT32, [1]),
      input('h', FLOAT, [1, 1, 1]),
      input('c', FLOAT, [1, 1, 1]),
      output('outputs', FLOAT, [1, 1, answers]),
      output('prednet_lengths', INT32, [1]),
      output('h2', FLOAT, [1, 1, 1]),
      output('c2', FLOAT, [1, 1, 1]),
    ]),
    'joiner.int8.onnx': model([
      node('Sub', ['level', 'encoder_outputs'], ['d']),
      node('Relu', ['d'], ['r']),
      node('Mul', ['r', 'quiet'], ['q']),
      node('Add', ['decoder_outputs', 'q'], ['outputs']),
      constant('level', FLOAT, [1], Float32Array.of(-9)),
      constant('quiet', FLOAT, [1, 1, answers], quiet),
      input('encoder_outputs', FLOAT, [1, 1, 1]),
      input('decoder_outputs', FLOAT, [1, 1, answers]),
      output('outputs', FLOAT, [1, 1, answers]),
    ]),
  };
}

/** A Piper voice that gives a 220 Hz tone of 50 ms for every sound of speech, whatever the speed. By file name. */
export function voiceModel(rate = 22_050) {
  const length = Math.round(rate / 20);
  const tone = Float32Array.from({ length }, (_, index) => Math.sin((2 * Math.PI * 220 * index) / rate) / 200);
  const sounds = '.,!?;:abcdefghijklmnopqrstuvwxyzæðŋɐɑɒɔəɚɛɜɡɪɹʃʊʌʒθˈˌː';
  return {
    'tokens.txt': tokenList(['_', '^', '$', ' ', ...sounds]),
    'voice.onnx': model(
      [
        node('Cast', ['input'], ['f'], { to: FLOAT }),
        node('Reshape', ['f', 'col'], ['c']),
        node('Mul', ['c', 'tone'], ['m']),
        node('Reshape', ['m', 'row'], ['output']),
        constant('col', INT64, [3], BigInt64Array.of(1n, -1n, 1n)),
        constant('row', INT64, [3], BigInt64Array.of(1n, 1n, -1n)),
        constant('tone', FLOAT, [1, 1, length], tone),
        input('input', INT64, [1, 'T']),
        input('input_lengths', INT64, [1]),
        input('scales', FLOAT, [3]),
        output('output', FLOAT, [1, 1, 'N']),
      ],
      {
        sample_rate: rate,
        n_speakers: 1,
        language: 'English',
        comment: 'piper',
        voice: 'en-us',
        has_espeak: 1,
        add_blank: 1,
        model_type: 'vits',
      },
    ),
  };
}

/** A MeloTTS voice, which reads Chinese characters itself: a tone for every sound. By file name. */
export function meloModel() {
  const length = 2205;
  const tone = Float32Array.from({ length }, (_, index) => Math.sin(index / 10) / 200);
  return {
    'tokens.txt': tokenList(['_', 'n', 'i', 'h', 'ao', 'UNK', ',', '.', '!', '?']),
    'lexicon.txt': Buffer.from('你 n i 3 3\n好 h ao 3 3\n'),
    'model.onnx': model(
      [
        node('Cast', ['x'], ['f'], { to: FLOAT }),
        node('Reshape', ['f', 'col'], ['c']),
        node('Mul', ['c', 'tone'], ['m']),
        node('Reshape', ['m', 'row'], ['y']),
        constant('col', INT64, [3], BigInt64Array.of(1n, -1n, 1n)),
        constant('row', INT64, [3], BigInt64Array.of(1n, 1n, -1n)),
        constant('tone', FLOAT, [1, 1, length], tone),
        input('x', INT64, [1, 'T']),
        input('x_lengths', INT64, [1]),
        input('tones', INT64, [1, 'T']),
        input('sid', INT64, [1]),
        ...['noise_scale', 'length_scale', 'noise_scale_w'].map((name) => input(name, FLOAT, [1])),
        output('y', FLOAT, [1, 1, 'N']),
      ],
      {
        sample_rate: 44_100,
        n_speakers: 1,
        language: 'Chinese + English',
        comment: 'melo',
        model_type: 'melo-vits',
        version: 2,
        add_blank: 1,
        jieba: 1,
      },
    ),
  };
}
