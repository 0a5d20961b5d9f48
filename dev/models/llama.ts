import { type Fill, filled, float32, int32, int64 } from './bytes';

const STATE = 32;
const ALIGNED = 32;

/** Kinds of values in the file's head. */
const INTEGER = 4;
const DECIMAL = 6;
const TEXT = 8;
const LIST = 9;

/** Kinds of tokens. */
const UNKNOWN = 2;
const MARK = 3;
const BYTE = 6;
const WORD = 1;

const text = (value: string) => Buffer.concat([int64(Buffer.byteLength(value)), Buffer.from(value)]);
const upToAligned = (length: number) => Buffer.alloc((ALIGNED - (length % ALIGNED)) % ALIGNED);

/**
 * A language model that the real library loads, and that answers a prompt which ends in a line feed with the same words,
 * then with the end of its turn. After any other prompt it talks nonsense.
 */
export function llamaModel(words: readonly string[] = ['▁Hallo', '▁Welt', '.']): Buffer {
  const bytes = Array.from({ length: 256 }, (_, byte) => `<0x${byte.toString(16).toUpperCase().padStart(2, '0')}>`);
  const tokens = ['<unk>', '<s>', '</s>', ...bytes, '▁', ...words, '<start_of_turn>', '<end_of_turn>'];
  const firstWord = tokens.indexOf('▁') + 1;
  const end = tokens.length - 1;
  const kindOf = (token: string, index: number) => {
    if (index === 0) return UNKNOWN;
    if (index < 3 || token.endsWith('_of_turn>')) return MARK;
    return index < firstWord - 1 ? BYTE : WORD;
  };

  const values: Buffer[] = [];
  const value = (name: string, kind: number, content: Buffer) =>
    values.push(Buffer.concat([text(name), int32(kind), content]));
  const integer = (name: string, content: number) => value(name, INTEGER, int32(content));
  const list = (name: string, kind: number, items: Buffer[]) =>
    value(name, LIST, Buffer.concat([int32(kind), int64(items.length), ...items]));
  value('general.architecture', TEXT, text('llama'));
  value('general.name', TEXT, text('scripted test model'));
  integer('llama.context_length', 2048);
  integer('llama.embedding_length', STATE);
  integer('llama.block_count', 1);
  integer('llama.feed_forward_length', STATE);
  integer('llama.attention.head_count', 1);
  integer('llama.rope.dimension_count', STATE);
  value('llama.attention.layer_norm_rms_epsilon', DECIMAL, float32(1e-5));
  value('tokenizer.ggml.model', TEXT, text('llama'));
  list('tokenizer.ggml.tokens', TEXT, tokens.map(text));
  list(
    'tokenizer.ggml.scores',
    DECIMAL,
    tokens.map((_, index) => float32(-index)),
  );
  list(
    'tokenizer.ggml.token_type',
    5,
    tokens.map((token, index) => int32(kindOf(token, index))),
  );
  integer('tokenizer.ggml.bos_token_id', 1);
  integer('tokenizer.ggml.eos_token_id', end);
  integer('tokenizer.ggml.unknown_token_id', 0);

  const heads: Buffer[] = [];
  const data: Buffer[] = [];
  let length = 0;
  const tensor = (name: string, shape: number[], fill: number | Fill = 0) => {
    const numbers = new Float32Array(shape.reduce((all, next) => all * next));
    heads.push(Buffer.concat([text(name), int32(shape.length), ...shape.map(int64), int32(0), int64(length)]));
    const content = filled(numbers, fill);
    data.push(content, upToAligned(content.length));
    length += content.length + upToAligned(content.length).length;
  };
  // Each token makes the next one certain.
  const lineFeed = tokens.indexOf('<0x0A>');
  const chain = [lineFeed, ...words.map((_, index) => firstWord + index), end];
  tensor('token_embd.weight', [STATE, tokens.length], (numbers) => {
    for (const [link, token] of chain.entries()) numbers[token * STATE + link] = 1;
  });
  tensor('output_norm.weight', [STATE], 1);
  tensor('output.weight', [STATE, tokens.length], (numbers) => {
    for (const [link, token] of chain.slice(1).entries()) numbers[token * STATE + link] = 10;
  });
  tensor('blk.0.attn_norm.weight', [STATE], 1);
  for (const part of ['q', 'k', 'v', 'output']) tensor(`blk.0.attn_${part}.weight`, [STATE, STATE]);
  tensor('blk.0.ffn_norm.weight', [STATE], 1);
  for (const part of ['gate', 'up', 'down']) tensor(`blk.0.ffn_${part}.weight`, [STATE, STATE]);

  const head = Buffer.concat([Buffer.from('GGUF'), int32(3), int64(heads.length), int64(values.length)]);
  const all = Buffer.concat([head, ...values, ...heads]);
  return Buffer.concat([all, upToAligned(all.length), ...data]);
}
