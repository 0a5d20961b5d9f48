import { expect, it } from 'vitest';
import type { Engine } from '../engine/engine';
import { createRecords, type RecordsPorts } from '../records';
import { bridge } from '../records/testing';
import { voiceOfEntry } from './voice-card';

it('speaks the corrected words also when their save ends after the card was opened', async () => {
  const entry = { id: 'a-1', created_at: '', raw_text: 'hi', final_text: 'Hi.' };
  const records = createRecords({
    ...bridge<RecordsPorts>({ email: () => '', storage: { getItem: () => null, setItem() {} } }),
    api: bridge<RecordsPorts['api']>({
      history: async () => ({ ok: true, items: [entry] }),
      editHistory: async () => ({ ok: true }),
    }),
  });
  await records.journal.loadHistory();
  records.journal.editText(entry.id, 'Hello.');
  const { text } = voiceOfEntry(bridge<Engine>({ records }), entry);
  await records.journal.saveHistoryEdit(entry.id, 'Hello.');
  expect(text()).toBe('Hello.');
});
