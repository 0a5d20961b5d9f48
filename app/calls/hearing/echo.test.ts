import { expect, it } from 'vitest';
import { echoOf } from './echo';

it.each<[line: string, others: string[], isEcho: boolean]>([
  ['Yes!', ['yes, of course'], true],
  ['Yes please', ['yes, of course'], false],
  ['we meet at 10 tomorrow', ['Shall we meet at noon?', 'we meet at ten'], true],
  ['we leave at 10 tomorrow', ['we meet at ten'], false],
  ['no no no never mind', ['No.'], true],
  ['Всё ещё', ['все еще здесь'], true],
  ['你好吗', ['你好'], true],
  ['…', ['…'], false],
  ['Hello', ['…', ''], false],
])('knows the other side’s words from the speakers: %s', (line, others, isEcho) => {
  expect(echoOf(line, others)).toBe(isEcho);
});
